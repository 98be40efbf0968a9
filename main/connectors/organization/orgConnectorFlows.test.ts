// Tests connecting and disconnecting with a scripted gateway. The fake clock only advances while a flow is waiting.
import { afterEach, expect, it, vi } from 'vitest';
import { NorvexApiError, type NorvexApiErrorKind } from '@/main/remote/api/norvexApiError';
import type { OrgConnectorCallerState } from '@/shared/mcp/connectors';
import type { Organization as AccountOrganization } from '@/shared/types/account';
import { createOrgConnectorSurface } from './connectorSurface';
import { type OrgConnectorFlowDeps, OrgConnectorFlowService } from './orgConnectorFlows';
import { OrgConnectorsService } from './orgConnectorsService';
import { OrgGatewayClient } from './orgGatewayClient';

const MINUTE_MS = 60_000;
const CALLBACK = 'vexel://oauth/callback';
const CONSOLE = 'https://console.norvex.example/oauth/callback';

afterEach(() => vi.useRealTimers());

const failing = (kind: NorvexApiErrorKind, status?: number) =>
  new NorvexApiError(kind, `${kind} ${status}`, { status });

/** Two connectors share the app "a"; "c" has its own. */
function organization(deps: Partial<OrgConnectorFlowDeps> = {}) {
  const states: Record<string, OrgConnectorCallerState> = {};
  const client = new OrgGatewayClient({ norvexApi: { readJson: vi.fn(), sendJson: vi.fn() } });
  const row = (id: string, oauthAppId: string) => {
    const callerState = states[oauthAppId] ?? 'CONNECTION_STATE_UNSPECIFIED';
    return { id, name: id, serverUri: 'https://s.example', oauthAppId, appName: oauthAppId, callerState };
  };
  const list = vi.spyOn(client, 'listOrgConnectors');
  list.mockImplementation(async () => [row('a1', 'a'), row('a2', 'a'), row('c', 'c')]);
  const listApps = vi.spyOn(client, 'listOAuthApps').mockImplementation(async () =>
    ['a', 'c'].map((id) => ({
      id,
      name: id,
      clientId: id,
      callerState: row('', id).callerState,
      scopes: [],
      hostPatterns: [],
    })),
  );
  const redirects: string[] = [];
  const start = vi.spyOn(client, 'startOAuthLogin').mockImplementation(async (_organization, _app, redirectUri) => {
    redirects.push(redirectUri);
    return { authorizeUri: 'https://sign-in.example', state: `state-${redirects.length}` };
  });
  const complete = vi.spyOn(client, 'completeOAuthLogin').mockResolvedValue();
  vi.spyOn(client, 'disconnectOAuthApp').mockImplementation(async (_organization, app) => void delete states[app]);

  const clock = { now: 0 };
  const openExternal = vi.fn(async () => {});
  const reloadGateway = vi.fn(async () => {});
  const entry = { isThere: false };
  const write = async (isThere: boolean) => {
    const changed = entry.isThere !== isThere;
    entry.isThere = isThere;
    return { status: 'ok' as const, changed };
  };
  const gatewayEntry = {
    ensure: () => write(true),
    remove: () => write(false),
    reconcile: write,
    removeForeign: () => write(false),
  };
  const resolveOrganization = vi.fn(async (): Promise<AccountOrganization | undefined> => ({ id: 'o', name: 'O' }));
  const connectorSurface = createOrgConnectorSurface(reloadGateway);
  const shared = { client, gatewayEntry, connectorSurface, resolveOrganization };
  const flows = new OrgConnectorFlowService({
    ...shared,
    openExternal,
    callbackRouteAvailable: async () => true,
    now: () => clock.now,
    async sleep(ms, signal) {
      await new Promise(setImmediate);
      if (!signal?.aborted) clock.now += ms;
    },
    ...deps,
  });
  const service = new OrgConnectorsService({
    ...shared,
    flowInFlight: () => flows.hasFlowInFlight(),
    notifyError: vi.fn(),
  });
  return {
    flows,
    service,
    resolveOrganization,
    states,
    clock,
    entry,
    redirects,
    list,
    start,
    complete,
    listApps,
    openExternal,
    reloadGateway,
  };
}
type Organization = ReturnType<typeof organization>;

const callsBack = ({ openExternal, flows, redirects }: Organization) =>
  openExternal.mockImplementation(async () => {
    expect(flows.handleCallbackUrl(`${CALLBACK}?state=state-${redirects.length}`)).toBe(false);
    expect(flows.handleCallbackUrl(`${CALLBACK}?code=a%26b&state=state-${redirects.length}`)).toBe(true);
  });
const isPolled = ({ listApps, states }: Organization) =>
  listApps
    .mockImplementationOnce(async () => [])
    .mockImplementationOnce(async () => {
      states.a = 'CONNECTION_STATE_CONNECTED';
      return [{ id: 'a', name: '', clientId: '', callerState: states.a, scopes: [], hostPatterns: [] }];
    });

it.each<[string, (given: Organization) => unknown, object, string[], number]>([
  ['calls back', callsBack, { status: 'ok' }, [CALLBACK], 0],
  [
    'calls back too late',
    (given) => (callsBack(given), given.complete.mockRejectedValue(failing('http', 400))),
    { kind: 'login-expired', message: 'the sign-in expired before it completed; connect again' },
    [CALLBACK],
    0,
  ],
  [
    'calls back to a broken gateway',
    (given) => (callsBack(given), given.complete.mockRejectedValue(failing('http', 503))),
    { kind: 'http' },
    [CALLBACK],
    0,
  ],
  [
    'is declined',
    (given) =>
      given.openExternal.mockImplementation(async () => {
        given.flows.handleCallbackUrl(`${CALLBACK}?error=access_denied&state=foreign`);
        given.flows.handleCallbackUrl(`${CALLBACK}?error=access_denied&state=state-1`);
      }),
    { kind: 'unknown', message: 'the sign-in was declined or failed in the browser' },
    [CALLBACK],
    0,
  ],
  ['does not call back', isPolled, { status: 'ok' }, [CALLBACK, CONSOLE], 10 * MINUTE_MS + 10_000],
  [
    'cannot call back',
    (given) => (isPolled(given), given.start.mockRejectedValueOnce(failing('http', 500))),
    { status: 'ok' },
    [CONSOLE],
    10_000,
  ],
  [
    'is polled during an outage',
    (given) => {
      given.start.mockRejectedValueOnce(failing('http', 500));
      given.listApps.mockRejectedValueOnce(failing('unreachable'));
      isPolled(given);
    },
    { status: 'ok' },
    [CONSOLE],
    15_000,
  ],
  [
    'is polled until the user loses access',
    (given) => {
      given.start.mockRejectedValueOnce(failing('http', 500));
      given.listApps.mockRejectedValueOnce(failing('auth', 403));
    },
    { kind: 'auth' },
    [CONSOLE],
    5000,
  ],
  [
    'is polled while the user signs out',
    (given) => {
      given.start.mockRejectedValueOnce(failing('http', 500));
      given.listApps.mockImplementationOnce(async () => (given.flows.abandonSignIns(), []));
    },
    { kind: 'unknown', message: 'you signed in or out in the meantime; connect again' },
    [CONSOLE],
    5000,
  ],
  ['is refused', (given) => given.start.mockRejectedValue(failing('auth', 403)), { kind: 'auth' }, [], 0],
  [
    'is abandoned',
    () => {},
    { kind: 'login-expired', message: 'the browser sign-in did not complete before the login expired' },
    [CALLBACK, CONSOLE],
    20 * MINUTE_MS,
  ],
])('a sign-in that %s', async (_name, prepare, outcome, redirects, elapsed) => {
  const given = organization();
  prepare(given);
  expect(await given.flows.connectOrgConnector('a1')).toMatchObject(outcome);
  expect([given.redirects, given.clock.now]).toEqual([redirects, elapsed]);
  expect(given.openExternal).toHaveBeenCalledTimes(redirects.length);
  const isConnected = 'status' in outcome;
  expect([given.entry.isThere, given.reloadGateway.mock.calls.length]).toEqual([isConnected, isConnected ? 1 : 0]);
});

it('doesn’t open an insecure address in the browser', async () => {
  const given = organization();
  given.start.mockResolvedValue({ authorizeUri: 'http://sign-in.example', state: 's' });
  expect(await given.flows.connectOrgConnector('c')).toMatchObject({ kind: 'invalid-response' });
  expect(given.openExternal).not.toHaveBeenCalled();
});

it("keeps the gateway's entry until no sign-in is left, even if two connectors share one", async () => {
  const { flows, states, entry, redirects } = organization();
  Object.assign(states, { a: 'CONNECTION_STATE_CONNECTED', c: 'CONNECTION_STATE_CONNECTED' });
  expect(await flows.connectOrgConnector('a1')).toEqual({ status: 'ok' });
  expect(redirects).toEqual([]);
  await flows.disconnectOrgConnector('c');
  expect(entry.isThere).toBe(true);
  await flows.disconnectOrgConnector('a2');
  expect(entry.isThere).toBe(false);
  expect(await flows.disconnectOrgConnector('gone')).toMatchObject({ kind: 'not-found' });
});

it('ignores a late response that is outdated', async () => {
  const { flows, service, states, entry, list } = organization();
  states.c = 'CONNECTION_STATE_CONNECTED';
  const connectors = await list('o');
  let answer = (): void => {};
  list.mockReturnValueOnce(new Promise((resolve) => (answer = () => resolve(connectors))));
  const late = service.listOrgConnectors();
  await new Promise(setImmediate);
  await flows.disconnectOrgConnector('c');
  await service.listOrgConnectors();
  answer();
  await late;
  expect(entry.isThere).toBe(false);
});

it('repeats a failed reload with the next list, but not a successful one', async () => {
  const { flows, service, states, reloadGateway } = organization();
  states.a = 'CONNECTION_STATE_CONNECTED';
  await service.listOrgConnectors();
  states.c = 'CONNECTION_STATE_CONNECTED';
  reloadGateway.mockClear().mockRejectedValueOnce(new Error('stuck'));
  expect(await flows.connectOrgConnector('c')).toEqual({ status: 'error', kind: 'unknown', message: 'stuck' });
  for (let read = 0; read < 2; read++) await service.listOrgConnectors();
  expect(reloadGateway).toHaveBeenCalledTimes(2);
  await flows.disconnectOrgConnector('a1');
  await service.listOrgConnectors();
  expect(reloadGateway).toHaveBeenCalledTimes(3);
});

it('repeats a reload that failed after a list', async () => {
  const { service, states, reloadGateway } = organization();
  states.a = 'CONNECTION_STATE_CONNECTED';
  reloadGateway.mockRejectedValueOnce(new Error('stuck'));
  expect(await service.listOrgConnectors()).toMatchObject({ activationError: { message: 'stuck' } });
  for (let read = 0; read < 2; read++) await service.listOrgConnectors();
  expect(reloadGateway).toHaveBeenCalledTimes(2);
});

it('repeats a reload that failed after a sign-out, even if the next user has no connectors', async () => {
  const { service, entry, resolveOrganization, reloadGateway } = organization();
  entry.isThere = true;
  resolveOrganization.mockResolvedValueOnce(undefined);
  reloadGateway.mockRejectedValueOnce(new Error('stuck'));
  await service.followIdentity();
  for (let read = 0; read < 2; read++) await service.listOrgConnectors();
  expect(reloadGateway).toHaveBeenCalledTimes(2);
});

it('adds the tools after a sign-in as soon as the web API responds again', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { service, resolveOrganization, states, entry, list } = organization();
  states.a = 'CONNECTION_STATE_CONNECTED';
  resolveOrganization.mockRejectedValueOnce(failing('unreachable'));
  list.mockRejectedValueOnce(failing('http', 503)).mockRejectedValueOnce(failing('invalid-response'));
  await service.followIdentity();
  await vi.advanceTimersByTimeAsync(15_000);
  expect([entry.isThere, vi.getTimerCount()]).toEqual([false, 1]);
  await vi.advanceTimersByTimeAsync(20_000);
  expect([entry.isThere, vi.getTimerCount()]).toEqual([true, 0]);
});

it('asks only once for the tools of a user who has none, and not again for the previous user', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { service, resolveOrganization } = organization();
  let fail = (): void => {};
  resolveOrganization.mockReturnValueOnce(new Promise((_, reject) => (fail = () => reject(failing('unreachable')))));
  const previous = service.followIdentity();
  await new Promise(setImmediate);
  resolveOrganization.mockResolvedValueOnce(undefined);
  await service.followIdentity();
  fail();
  await previous;
  expect(vi.getTimerCount()).toBe(0);

  for (const error of [failing('auth', 403), failing('http', 404), failing('missing-api-key')]) {
    resolveOrganization.mockRejectedValueOnce(failing('unreachable'));
    await service.followIdentity();
    expect(vi.getTimerCount()).toBe(1);
    resolveOrganization.mockRejectedValueOnce(error);
    await service.followIdentity();
    expect(vi.getTimerCount()).toBe(0);
  }
});
