// Checks signing in and out with the complete main process: which account is used afterwards, and when the agent may be
// restarted.
import fs from 'node:fs';
import path from 'node:path';
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { type CrashReportClient, provideCrashReportClient } from '@/main/core/diagnostics/crashReports';
import {
  EXT_AUTH_STATUS_METHOD,
  EXT_SSO_AWAIT_METHOD,
  EXT_SSO_BEGIN_METHOD,
  EXT_SSO_CANCEL_METHOD,
  EXT_SSO_SELECT_ORG_METHOD,
} from '@/shared/acp/vendor';
import { changeAccount, ORGANIZATIONS } from '@/test/doubles/harness/accountFile';
import { gateIn } from '@/test/doubles/harness/gate';
import type { Script } from '@/test/doubles/harness/script';
import { useScriptedMain } from '@/test/support/scriptedMain';

const { dir, start, setScript, received } = useScriptedMain();
type Main = Awaited<ReturnType<typeof start>>;

const [HARBOR, LANTERN] = ORGANIZATIONS;
const REFUSED = { error: { code: -32603, message: 'Not today' } };

afterEach(() => vi.useRealTimers());

/** Starts the application and reads the sign-in status, as the page does first. */
async function startAndRead(script: Script = {}): Promise<Main> {
  const main = await start(script);
  await main.ask('getAuthStatus');
  return main;
}

const restarts = (main: Main) => main.events.filter(({ type }) => type === 'harnessRestarted').length;
const statuses = (main: Main) => main.events.flatMap((e) => (e.type === 'authStatusChanged' ? [e.status] : []));

/** Begins a sign-in that waits for the choice of an organization. Requires `sso: 'organizations'` in the script. */
async function park(main: Main): Promise<string> {
  const { requestId } = await main.ask('ssoBegin');
  expect(await main.ask('ssoAwait', requestId)).toMatchObject({ status: 'org_selection_required' });
  return requestId;
}

describe('a change of identity', () => {
  const singleSignOn = async (main: Main) => main.ask('ssoAwait', (await main.ask('ssoBegin', 'eu')).requestId);
  const choice = async (main: Main) => main.ask('ssoSelectOrg', await park(main), HARBOR.id);

  it.each<[string, Script, (main: Main) => Promise<unknown>]>([
    ['a key', {}, (main) => main.ask('authenticate')],
    ['single sign-on', {}, singleSignOn],
    ['a chosen organization', { sso: 'organizations' }, choice],
  ])('with %s restarts the agent before the page is notified', async (_name, script, signIn) => {
    const main = await startAndRead(script);
    expect(await main.send('one')).toBe('delivered');
    changeAccount({ method: null });
    expect(await main.send('two')).toBe('refused');
    expect(await main.ask('getAuthStatus')).toMatchObject({ status: 'unauthenticated' });

    await signIn(main);
    const reported = main.events.filter(({ type }) => type === 'harnessRestarted' || type === 'authStatusChanged');
    expect(reported).toMatchObject([{ type: 'harnessRestarted' }, { status: 'authenticated' }]);
    expect(await main.send('two')).toBe('delivered');
    const prompts = received('session/prompt');
    expect(prompts.at(-1)!.pid).not.toBe(prompts[0]!.pid);
    expect(await main.ask('getCurrentOrganization')).toEqual(HARBOR);
  });

  it('lets a streaming reply finish, and updates the account with the next sign-in', async () => {
    const main = await startAndRead({ signedIn: false, sso: 'organizations' });
    await choice(main);
    expect(await main.ask('getCurrentOrganization')).toEqual(HARBOR);
    await main.ask('getCapabilities');
    const gate = gateIn(dir());
    const sent = main.send([{ say: 'Before. ' }, { gate: gate.file }, { say: 'After.' }]);
    await main.next('streamToken');

    await main.ask('logout');
    expect([statuses(main), restarts(main)]).toEqual([['authenticated', 'unauthenticated'], 1]);
    // These sessions belong to the models and commands of the previous identity.
    await expect.poll(() => received('session/close')).toHaveLength(1);
    gate.open();
    expect(await sent).toBe('delivered');
    expect(main.events.map((event) => (event.type === 'streamToken' ? event.token : '')).join('')).toBe(
      'Before. After.',
    );
    expect(restarts(main)).toBe(2);

    await main.ask('ssoSelectOrg', await park(main), LANTERN.id);
    expect(await main.ask('getCurrentOrganization')).toEqual(LANTERN);
  });

  it('drops the credential even if the status stays the same', async () => {
    const main = await startAndRead({ sso: 'organizations' });
    for (const organization of ORGANIZATIONS) {
      await main.ask('ssoSelectOrg', await park(main), organization.id);
      expect(await main.root.credentials.current()).toMatchObject({ orgId: organization.id });
    }
  });

  it('updates the account and the organization in crash reports', async () => {
    vi.stubEnv('NODE_ENV', 'reporting');
    vi.stubEnv('VEXEL_TEST_CRASH_DSN', 'http://key@127.0.0.1:9/1');
    const reported: Record<string, unknown> = {};
    const tell = (key: string, value: unknown) => void (reported[key] = value);
    const client = { setContext: tell, setUser: (user) => tell('user', user) } as Partial<CrashReportClient>;
    provideCrashReportClient(client as CrashReportClient);
    onTestFinished(() => provideCrashReportClient(null));
    const signedIn = (organizationId: string) => ({ user: { id: 'user_robin' }, organization: { organizationId } });
    const nobody = { user: null, organization: null };

    const main = await startAndRead({ signedIn: false, sso: 'organizations' });
    await main.ask('ssoSelectOrg', await park(main), LANTERN.id);
    await expect.poll(() => reported).toMatchObject(signedIn(LANTERN.id));
    await main.ask('logout');
    expect(reported).toMatchObject(nobody);
    await main.ask('authenticate');
    await expect.poll(() => reported).toMatchObject(signedIn(HARBOR.id));
    // The user has signed out elsewhere, but the agent's configuration still contains an API key of the same account.
    changeAccount({ method: null });
    await main.ask('getAuthStatus');
    await expect.poll(() => reported).toMatchObject({ ...signedIn(''), organization: null });
  });

  it('is detected by reading the status if it happened outside the application', async () => {
    const main = await startAndRead({ signedIn: false });
    await singleSignOn(main);
    expect(await main.root.credentials.current()).toMatchObject({ type: 'oauth', region: 'eu' });
    changeAccount({ method: null });
    expect(await main.ask('getAuthStatus')).toMatchObject({ status: 'unauthenticated' });
    expect(await main.root.credentials.current()).toBeUndefined();
    changeAccount({ method: 'vexel-agent' });
    await main.ask('getAuthStatus');
    await expect.poll(() => restarts(main)).toBe(2);
  });

  it('is not undone by an earlier status request that is answered later', async () => {
    const main = await startAndRead({ signedIn: false });
    const listener = vi.fn();
    main.root.acpHandler.signIn.onAuthStatusChanged(listener);
    const gate = gateIn(dir());
    setScript({ methods: { [EXT_AUTH_STATUS_METHOD]: { gate: gate.file, result: { authenticated: false } } } });
    // Prevents a restart, so that the agent can still answer the status request.
    main.root.acpHandler.restartGate.hold('adoptedRuns');
    const read = main.ask('getAuthStatus');
    await main.ask('authenticate');
    gate.open();
    expect(await read).toMatchObject({ status: 'unauthenticated' });
    expect(listener.mock.calls).toEqual([['authenticated']]);
  });
});

describe('an attempt that fails', () => {
  const begin = (main: Main) => main.ask('ssoBegin');
  const signOn = async (main: Main) => main.ask('ssoAwait', (await begin(main)).requestId);
  const insecure = { requestId: 'r', authorizeUrl: 'http://sign-in.invalid', expiresAt: '2099-01-01T00:00:00Z' };

  it.each<[string, Script, (main: Main) => Promise<unknown>, string]>([
    ['a refused key', { methods: { authenticate: REFUSED } }, (main) => main.ask('authenticate'), 'Not today'],
    ['a refused logout', { methods: { logout: REFUSED } }, (main) => main.ask('logout'), 'Not today'],
    ['no organization', { sso: 'no organizations' }, signOn, 'belongs to no organization'],
    ['an insecure address', { methods: { [EXT_SSO_BEGIN_METHOD]: { result: insecure } } }, begin, 'it was not opened'],
    ['a garbled outcome', { methods: { [EXT_SSO_AWAIT_METHOD]: { result: {} } } }, signOn, 'could not be read'],
  ])('%s reports its reason, changes nothing and blocks nothing', async (_name, script, attempt, reason) => {
    const main = await startAndRead({ signedIn: false, ...script });
    await expect(attempt(main)).rejects.toThrow(reason);
    expect([statuses(main), restarts(main), main.root.acpHandler.restartGate.busyBreakdown()]).toEqual([[], 0, []]);
    setScript({ signedIn: false });
    await signOn(main);
    expect([statuses(main), restarts(main)]).toEqual([['authenticated'], 1]);
  });

  it.each<[string, (main: Main) => Promise<unknown>, string]>([
    ['authenticate', (main) => main.ask('authenticate'), 'AUTH_ABORTED'],
    [EXT_SSO_AWAIT_METHOD, signOn, 'SSO_REQUEST_NOT_FOUND'],
    [
      EXT_SSO_SELECT_ORG_METHOD,
      async (main) => main.ask('ssoSelectOrg', await park(main), HARBOR.id),
      'SSO_REQUEST_NOT_FOUND',
    ],
  ])('cancelling ends the wait for %s', async (method, attempt, code) => {
    const main = await startAndRead({ signedIn: false, sso: 'organizations', methods: { [method]: { never: true } } });
    const failure = attempt(main).catch((error: unknown) => error);
    await expect.poll(() => received(method)).toHaveLength(1);
    await main.ask('cancelAuthenticate');
    expect(await failure).toMatchObject({ code });
    expect([statuses(main), main.root.acpHandler.restartGate.busyBreakdown()]).toEqual([[], []]);
  });

  it.each([
    ['logout', 'logout', 'may still be logged in'],
    ['ssoBegin', EXT_SSO_BEGIN_METHOD, 'did not start'],
  ] as const)('%s fails with a reason if it is never answered', async (operation, method, reason) => {
    const main = await startAndRead({ methods: { [method]: { never: true } } });
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const failure = expect(main.ask(operation)).rejects.toThrow(reason);
    await vi.advanceTimersByTimeAsync(20_000);
    await failure;
    expect([statuses(main), main.root.acpHandler.restartGate.busyBreakdown()]).toEqual([[], []]);
  });

  it('an agent that cannot start does not count as a sign-out', async () => {
    const main = await start({ exitAtStart: 2 });
    expect(await main.ask('getAuthStatus')).toMatchObject({
      status: 'unknown',
      harnessStartupError: expect.stringContaining('exit code: 2'),
    });
    setScript({});
    expect(await main.ask('getAuthStatus')).not.toHaveProperty('harnessStartupError');
    expect(await main.send('Hello')).toBe('delivered');
    expect(restarts(main)).toBe(0);
  });
});

describe('a status request that is interrupted because the agent stops', () => {
  it.each<[string, string, (gate: string) => Script]>([
    ['while it starts', '', (startGate) => ({ startGate })],
    ['before it answers', EXT_AUTH_STATUS_METHOD, (gate) => ({ methods: { [EXT_AUTH_STATUS_METHOD]: { gate } } })],
  ])('%s is sent to the next agent, unless the application exits', async (_when, reached, script) => {
    const main = await start();
    async function beginToRead() {
      await main.root.acpHandler.restartGate.restart({ force: true });
      const before = received(reached).length;
      setScript(script(gateIn(dir()).file));
      const status = main.ask('getAuthStatus');
      await expect.poll(() => received(reached).length).toBe(before + 1);
      return { status };
    }

    const { status } = await beginToRead();
    setScript({});
    await main.root.acpHandler.restartGate.restart({ force: true });
    expect(await status).toMatchObject({ status: 'authenticated' });

    const last = await beginToRead();
    const agents = received('').length;
    await main.stop();
    expect(await last.status).toMatchObject({ status: 'unknown' });
    expect(await last.status).not.toHaveProperty('harnessStartupError');
    expect(received('')).toHaveLength(agents);
  });
});

describe('an unfinished single sign-on', () => {
  const stages = { begun: async (main: Main) => (await main.ask('ssoBegin')).requestId, parked: park };
  const endings = {
    ssoCancel: (main: Main, requestId: string) => main.ask('ssoCancel', requestId),
    cancelAuthenticate: (main: Main) => main.ask('cancelAuthenticate'),
    expiry: async () => vi.advanceTimersByTime(600_000),
  };

  it.each([
    ['begun', 'expiry'],
    ['begun', 'cancelAuthenticate'],
    ['parked', 'expiry'],
    ['parked', 'ssoCancel'],
  ] as const)('prevents a restart of the agent while %s, until %s', async (stage, ending) => {
    const main = await startAndRead({ sso: 'organizations' });
    main.root.acpHandler.restartGate.setPendingRestart();
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const requestId = await stages[stage](main);
    await main.root.acpHandler.restartGate.maybeFirePendingRestart();
    expect(restarts(main)).toBe(0);
    await endings[ending](main, requestId);
    await main.next('harnessRestarted');
  });

  it('survives a wrong choice, is replaced by a newer sign-in, and ends with its agent', async () => {
    const main = await startAndRead({ sso: 'organizations' });
    const { acpHandler } = main.root;
    const requestId = await park(main);
    await expect(main.ask('ssoSelectOrg', requestId, 'other')).rejects.toMatchObject({ code: 'SSO_UNKNOWN_ORG' });
    expect(acpHandler.restartGate.busyBreakdown()).toEqual(['parkedSsoOrgSelection=1']);

    await main.ask('ssoBegin');
    await expect.poll(() => received(EXT_SSO_CANCEL_METHOD)).toMatchObject([{ params: { requestId } }]);
    await expect(main.ask('ssoSelectOrg', requestId, HARBOR.id)).rejects.toThrow('has ended');
    expect(acpHandler.restartGate.busyBreakdown()).toEqual(['unawaitedSsoRequest=1']);
    await acpHandler.restartGate.restart({ force: true });
    expect(acpHandler.restartGate.busyBreakdown()).toEqual([]);
  });
});

it('reads the onboarding flag without starting an agent, and treats a damaged file as missing', async () => {
  const main = await start();
  const file = main.root.host.paths.cliConfigFile();
  expect(await main.ask('getOnboardingFlag')).toEqual({ seenAt: null });
  fs.mkdirSync(path.dirname(file), { recursive: true });
  for (const text of ['{', '{"onboarding":[]}', '{"onboarding":{"tavrinOnboardingSeenAt":""}}']) {
    fs.writeFileSync(file, text);
    expect(await main.ask('getOnboardingFlag')).toEqual({ seenAt: null });
  }
  expect(main.root.acpHandler.getProvider()).toBeNull();
  await main.ask('setOnboardingFlag');
  expect(Date.parse((await main.ask('getOnboardingFlag')).seenAt!)).toBeGreaterThan(0);
});
