// Tests signing in and out with real commands, and with an agent whose probes the test controls.
import fs from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import type { ProbeMcpServerResult } from '@/shared/acp/results';
import type { HarnessMcpConfigView } from '@/shared/mcp/config';
import { connectorId } from '@/shared/mcp/servers';
import { useTempDir } from '@/test/support/tempDir';
import { ConnectorAuthService } from './connectorAuthService';
import { ConnectorForgetService } from './connectorForgetService';
import { type AuthCommandResult, runAuthCommand } from './runAuthCommand';

const dir = useTempDir();
const ID = 'google-gmail';
const view = { servers: [{ id: connectorId(ID) }] } as HarnessMcpConfigView;
const signedIn: ProbeMcpServerResult = { tools: [], needsAuth: false, error: null };

let events: string[];
beforeEach(() => void (events = []));
const emit = (event: MainEvent) => {
  if (event.type !== 'connectorAuthStateChanged' && event.type !== 'connectorForgetStateChanged') return;
  events.push(event.status + (event.error === undefined ? '' : `: ${event.error}`));
};

const command = (script: string) => () => ({ command: process.execPath, args: ['-e', script] });
/** A command that runs until a file with this name exists in the test's folder. */
const waitsFor = (name: string, then = '') =>
  command(`const timer = setInterval(() => {
    if (!require('fs').existsSync(${JSON.stringify(path.join(dir(), name))})) return;
    clearInterval(timer); ${then}
  }, 5)`);
const open = (name: string) => fs.writeFileSync(path.join(dir(), name), '');

/** A fake call. The test resolves each call separately. */
function heldCalls<T>() {
  const answers: ((value: T) => void)[] = [];
  const call = () => new Promise<T>((resolve) => answers.push(resolve));
  return { answers, call };
}

function startAuth(run = runAuthCommand) {
  const auth = new ConnectorAuthService(emit, run);
  onTestFinished(() => auth.dispose());
  return auth;
}

it('reports the result of a sign-in in one event, and replaces a running sign-in with a newer one', async () => {
  const auth = startAuth();
  auth.dispatch({ id: ID, authCommand: waitsFor('never') });
  auth.dispatch({ id: ID, authCommand: command(`console.error('No access.'); process.exitCode = 1`) });
  await auth.settlement(ID);
  expect(events).toEqual(['authenticating', 'cancelled', 'authenticating', 'failed: No access.\n']);

  auth.announceToPage();
  expect(events.splice(0).at(-1)).toBe('failed: No access.\n');
  auth.invalidateVerify(ID);
  auth.announceToPage();
  expect(events).toEqual([]);
});

it.each<[string, Partial<ProbeMcpServerResult>, string]>([
  ['a success', {}, 'authenticated'],
  [
    'a refused keychain',
    { error: 'x', keychainDenied: true },
    'failed: Keychain access was declined. Retry to re-authenticate.',
  ],
  ['an error', { error: 'Gone.' }, 'failed: Gone.'],
  [
    'a server that still requires a sign-in',
    { needsAuth: true },
    'failed: The server still reports authentication as required.',
  ],
])('reports %s at the end of a sign-in through the agent', async (_name, result, event) => {
  const auth = startAuth();
  auth.dispatchProbe(ID, async () => ({ ...signedIn, ...result }));
  await auth.settlement(ID);
  expect(events).toEqual(['authenticating', event]);
});

it('gives up on a probe that never answers, but waits for a cancelled one', async () => {
  const auth = startAuth();
  const probe = heldCalls<ProbeMcpServerResult>();
  auth.dispatchProbe(ID, probe.call, { timeoutMs: 1 });
  await auth.settlement(ID);
  probe.answers[0]!(signedIn);
  expect(events.splice(0)).toEqual(['authenticating', 'timeout']);

  auth.dispatchProbe(ID, probe.call);
  auth.cancel(ID);
  const order: string[] = [];
  const settled = auth.settlement(ID).then(() => order.push('settled'));
  await new Promise(setImmediate);
  order.push('answered');
  probe.answers[1]!(signedIn);
  await settled;
  expect(order).toEqual(['answered', 'settled']);
  expect(events).toEqual(['authenticating', 'cancelled']);
});

it('checks once whether a connector is signed in, and again only if the check was inconclusive', async () => {
  const { answers, call } = heldCalls<AuthCommandResult>();
  const auth = startAuth(call);
  const answer = async (outcome: AuthCommandResult['outcome']) => {
    answers.at(-1)!({ outcome });
    await new Promise(setImmediate);
  };
  auth.verifyConnected({ ...view, servers: [] });
  expect(answers).toHaveLength(0);
  auth.verifyConnected(view);
  auth.verifyConnected(view);
  expect(answers).toHaveLength(1);
  await answer('timeout');
  auth.verifyConnected(view);
  expect(answers).toHaveLength(2);
  await answer('authenticated');
  auth.verifyConnected(view);
  expect(answers).toHaveLength(2);
  expect(events).toEqual(['authenticated']);
});

it('ignores the result of a check that a sign-out or a sign-in has made outdated', async () => {
  const probe = heldCalls<ProbeMcpServerResult>();
  const auth = startAuth();
  auth.verifyConnectedProbes(new Set([connectorId('granola'), 'norvex']), probe.call);
  auth.invalidateVerify('granola');
  auth.dispatchProbe('norvex', probe.call);
  expect(probe.answers).toHaveLength(3);
  for (const answer of probe.answers.slice(0, 2)) answer(signedIn);
  await new Promise(setImmediate);
  expect(events).toEqual(['authenticating']);
});

it('emits no events and starts nothing after it was disposed', async () => {
  const auth = startAuth();
  auth.dispatch({ id: ID, authCommand: waitsFor('never') });
  const settled = auth.settlement(ID);
  auth.dispose();
  await settled;
  auth.dispatch({ id: ID, authCommand: waitsFor('never') });
  expect(events).toEqual(['authenticating']);
});

it('runs one sign-out at a time for a connector', async () => {
  const forget = new ConnectorForgetService(emit);
  const log = path.join(dir(), 'log');
  const forgetCommand = waitsFor('go', `require('fs').appendFileSync(${JSON.stringify(log)}, 'x')`);
  const runs = Promise.all([forget.run({ id: ID, forgetCommand }), forget.run({ id: ID, forgetCommand })]);
  open('go');
  await runs;
  expect(fs.readFileSync(log, 'utf8')).toBe('x');
  expect(events).toEqual(['forgotten']);
});

const quoted = (report: unknown) => JSON.stringify(JSON.stringify(report));

it.each([
  [
    'a refused keychain',
    { reason: 'denied' },
    'Keychain access was declined. Retry sign-out to approve removing the stored sign-in.',
  ],
  ['a missing keychain', { reason: 'unavailable' }, 'The keychain was unavailable. Retry sign-out later.'],
  ['the command’s own error message', { reason: 'error', error: 'Disk full.' }, 'Disk full.'],
  ['other error output', { reason: 'other', error: 'x' }, 'complaint'],
])('reports why a sign-out failed: %s', async (_name, report, text) => {
  const forget = new ConnectorForgetService(emit);
  const forgetCommand = command(
    `console.log('Signing out {}'); console.log(${quoted(report)}); process.stderr.write('complaint'); process.exitCode = 1`,
  );
  await forget.run({ id: ID, forgetCommand });
  expect(events).toEqual([`failed: ${text}`]);
  expect(forget.lastOutcome(ID)).toBe('failed');
  forget.announceToPage();
  expect(events).toHaveLength(2);
});

it('reports that the command for a sign-out cannot be created', async () => {
  const forget = new ConnectorForgetService(emit);
  const forgetCommand = () => {
    throw new Error('refusing to forget "/"');
  };
  await forget.run({ id: ID, forgetCommand });
  expect(events).toEqual(['failed: refusing to forget "/"']);
});
