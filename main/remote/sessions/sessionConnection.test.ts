// Tests the client of a remote session over real connections, with scripted agents that continue after a disconnect.
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { RequestError } from '@agentclientprotocol/sdk';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  RemoteSessionError,
  RemoteSessionLostError,
  RemoteSessionTakenOverError,
} from '@/main/core/remoteSessionErrors';
import { RemoteAcpProvider } from '@/main/sessionProvider/client/remoteAcpProvider';
import { FIRST_PAUSE_MS } from '@/main/sessionProvider/client/remoteTurn';
import { LATE_UPDATES_MS } from '@/main/sessionProvider/client/turnCompleteTracker';
import type { AcpConnection, AcpRequestHandler } from '@/main/sessionProvider/types';
import { encodeCwdDir } from '@/main/sessions/harnessLog';
import { BASH_BACKGROUND_SETTLE } from '@/shared/acp/sessionLog';
import {
  EXT_AGENT_ACTIVITY_NOTIFICATION,
  EXT_BACKGROUND_RUN_END_NOTIFICATION,
  EXT_BACKGROUND_RUN_START_NOTIFICATION,
} from '@/shared/acp/vendor';
import type { Session } from '@/shared/types/session';
import { gateIn } from '@/test/doubles/harness/gate';
import { addressOf, issueWorkspaceToken } from '@/test/doubles/workspace/shared';
import { startWorkspaces, type WorkspaceDouble } from '@/test/doubles/workspace/start';
import { sessionCallbackSpies } from '@/test/support/sessionCallbackSpies';
import { useTempDir } from '@/test/support/tempDir';
import { remoteCorrelation, remoteSessionName } from '../correlation';
import { RemoteWorkspaceWorkerApi } from '../worker/workerApi';
import { RemoteWorkspaceWorkerClient } from '../worker/workerClient';
import { RemoteWorkspaceWorkerService } from '../worker/workerService';
import { openConversation } from './remoteConversation';
import { dialSessionConnection, LinkEndedError } from './sessionConnection';

const dir = useTempDir();
const worker = new RemoteWorkspaceWorkerService(new RemoteWorkspaceWorkerClient(new RemoteWorkspaceWorkerApi()));
const closers: (() => void)[] = [];
let workspaces: WorkspaceDouble;
let record: Session;

beforeEach(async () => {
  vi.stubEnv('VEXEL_WORKSPACES', `${dir()}/workspaces`);
  workspaces = await startWorkspaces(dir());
  record = { id: 's', projectId: 'p', permissionMode: 'plan', cwd: workspaces.homeOf('harbour') } as Session;
});
afterEach(async () => {
  vi.useRealTimers();
  for (const close of closers.splice(0)) close();
  await workspaces.stop();
  vi.unstubAllEnvs();
});

const address = () => ({
  workspaceId: 'harbour',
  name: remoteSessionName('s'),
  workspaceUri: addressOf('harbour'),
  token: issueWorkspaceToken('harbour'),
});

const sessionStore = {
  get: async () => record,
  permissionModeOf: () => record.permissionMode,
  updateSession: async (_projectId: string, _id: string, patch: Partial<Session>) => (record = { ...record, ...patch }),
};

async function dial(provider: RemoteAcpProvider) {
  const args = { ...address(), session: record, provider, attempt: 1 };
  const { state, supervisorConnection } = await dialSessionConnection({ worker, sessionStore }, args);
  closers.push(supervisorConnection.close);
  return { state, ...supervisorConnection };
}

/** Notifications of the agent about runs that it started without a prompt. */
let runs: string[];

function client(): RemoteAcpProvider {
  runs = [];
  const callbacks = {
    ...sessionCallbackSpies(),
    onExtNotification(_id: string, method: string) {
      if (method !== EXT_AGENT_ACTIVITY_NOTIFICATION) runs.push(method);
    },
  };
  return new RemoteAcpProvider(callbacks);
}

/** Creates the session and connects a client to it. */
async function connect() {
  await worker.createSession(address());
  const provider = client();
  const { acpSessionId } = (await dial(provider)).state;
  return { provider, acpSessionId };
}

/** Sends a prompt with these steps. `said` and `steers` are what the turn's own callbacks have received. */
function prompt(provider: RemoteAcpProvider, acpSessionId: string, steps: unknown) {
  const turn = { said: '', steers: [] as string[], error: '', ended: Promise.resolve() };
  const text = typeof steps === 'string' ? steps : `/script ${JSON.stringify(steps)}`;
  turn.ended = provider.sendMessage(acpSessionId, [{ type: 'text', text }], {
    onToken: (token) => void (turn.said += token),
    onUserToken: (steer) => void turn.steers.push(steer),
    onError: (error) => void (turn.error = error),
  });
  return turn;
}

/** The agent's log of its only conversation. */
function agentLog(): string {
  const logs = path.join(workspaces.homeOf('harbour'), '.config/vexel/harness/sessions', encodeCwdDir(record.cwd!));
  return readFileSync(path.join(logs, readdirSync(logs)[0]!), 'utf8');
}

const received = (method: string) => workspaces.received().filter((message) => message.method === method);

it('continues a turn after a lost connection, without repeated text and with working permission requests', async () => {
  await worker.createSession(address());
  const provider = client();
  const { state, closed } = await dial(provider);
  const { acpSessionId } = state;
  expect([record.acpSessionId, state.permissionMode]).toEqual([acpSessionId, 'plan']);

  const asked = vi.fn(async () => ({ outcome: 'cancelled' as const }));
  const handler = { onPermissionRequest: asked, cancelPermissionRequests: () => ({ toolCallIds: [] }) };
  const gate = gateIn(dir());
  provider.setRequestHandler(acpSessionId, handler as unknown as AcpRequestHandler);
  provider.attachSessionStream(acpSessionId, {});
  const steps = [{ say: 'Before. ' }, { gate: gate.file }, { run: 'true' }, { say: 'After.' }];
  const turn = prompt(provider, acpSessionId, steps);
  await expect.poll(() => turn.said).toBe('Before. ');
  workspaces.setScript({ now: 'cut' });
  expect((await closed).code).toBe(1006);
  await expect.poll(() => provider.isRunning).toBe(false);
  await expect(provider.sendMessage(acpSessionId, [], {})).rejects.toThrow('is not connected — retry');

  await dial(provider);
  expect(received('session/new')).toHaveLength(1);
  workspaces.setScript({ now: 'cut' });
  await expect.poll(() => provider.isRunning).toBe(false);

  await dial(provider);
  gate.open();
  await turn.ended;
  expect([turn.said, turn.error]).toEqual(['Before. After.', '']);
  expect(asked).toHaveBeenCalledOnce();
  expect(runs).not.toContain(EXT_BACKGROUND_RUN_START_NOTIFICATION);
});

it('shows what the agent did just before it was asked whether it has finished, even if it picked up a steer', async () => {
  const { provider, acpSessionId } = await connect();
  const [turnGate, loadGate] = [gateIn(dir()), gateIn(dir())];
  const steps = [{ say: 'Before. ' }, { gate: turnGate.file }, 'steer 1', { say: 'After.' }];
  const text = `/script ${JSON.stringify(steps)}`;
  const turn = prompt(provider, acpSessionId, text);
  await expect.poll(() => turn.said).toBe('Before. ');
  workspaces.setScript({ now: 'cut' });
  await expect.poll(() => provider.isRunning).toBe(false);
  await dial(provider);
  const loads = received('session/load').length;
  workspaces.setAgentScript({ methods: { 'session/load': { gate: loadGate.file } } });
  await expect.poll(() => received('session/load').length).toBeGreaterThan(loads);
  // A steer with the same text as the prompt must not be taken for the beginning of the history.
  provider['deps'].callbacks.isWaitingSteer = () => turn.steers.length === 0;
  await provider.steer(acpSessionId, text);
  turnGate.open();
  await expect.poll(agentLog).toContain(String.raw`\nAfter.`);
  loadGate.open();
  await turn.ended;
  expect(turn.steers).toEqual([text]);
  expect(turn.said.split(text)).toEqual([expect.stringMatching(/^Before\. /), '\n\nAfter.']);
});

it('does not ask an agent that has reported the end of its own run, because it would repeat the history', async () => {
  const { provider, acpSessionId } = await connect();
  let saidLater = '';
  provider.attachSessionStream(acpSessionId, { onToken: (token) => void (saidLater += token) });
  const gate = gateIn(dir());
  await prompt(provider, acpSessionId, [`wake 0 ${gate.file}`]).ended;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  gate.open();
  await expect.poll(() => runs).toEqual([EXT_BACKGROUND_RUN_START_NOTIFICATION, EXT_BACKGROUND_RUN_END_NOTIFICATION]);
  expect(saidLater).toContain('Here I am again');
  vi.advanceTimersByTime(FIRST_PAUSE_MS);
  vi.useRealTimers();
  await prompt(provider, acpSessionId, [{ say: 'Next.' }]).ended;
  expect(received('session/load')).toEqual([]);
});

it('withdraws rights from a running turn before its history is loaded again', async () => {
  await worker.createSession(address());
  record.permissionMode = 'yolo';
  const provider = client();
  const { acpSessionId } = (await dial(provider)).state;
  const asked = vi.fn(async () => ({ outcome: 'cancelled' as const }));
  const handler = { onPermissionRequest: asked, cancelPermissionRequests: () => ({ toolCallIds: [] }) };
  provider.setRequestHandler(acpSessionId, handler as unknown as AcpRequestHandler);
  const gate = gateIn(dir());
  const turn = prompt(provider, acpSessionId, [
    { run: 'true' },
    { say: 'Before. ' },
    { gate: gate.file },
    { run: 'true' },
  ]);
  await expect.poll(() => turn.said).toBe('Before. ');
  expect(asked).not.toHaveBeenCalled();
  workspaces.setScript({ now: 'cut' });
  await expect.poll(() => provider.isRunning).toBe(false);

  record.permissionMode = 'default';
  const earlier = workspaces.received().length;
  await dial(provider);
  const methods = workspaces.received().map(({ method }) => method);
  expect(methods.slice(earlier, earlier + 4)).toEqual([
    'initialize',
    'session/load',
    'session/set_config_option',
    'session/load',
  ]);
  gate.open();
  await expect.poll(() => asked.mock.calls.length).toBe(1);
});

it('withdraws rights from a running turn while its history is loading', async () => {
  record = { ...record, acpSessionId: 'a', permissionMode: 'yolo' };
  let endLoading = (_answer: object) => {};
  const connection = {
    signal: new AbortController().signal,
    loadSession: vi
      .fn()
      .mockRejectedValueOnce(new RequestError(-32603, 'busy'))
      .mockReturnValueOnce(new Promise((resolve) => (endLoading = resolve))),
    // The answer comes after the history.
    setSessionConfigOption: vi.fn((_option: { value: string }) => new Promise(() => {})),
  };
  const correlation = remoteCorrelation('s', 'harbour');
  const deps = { session: record, correlation, provider: client(), sessionStore };
  const opening = openConversation(connection as unknown as AcpConnection, deps);
  const modes = () => connection.setSessionConfigOption.mock.calls.map(([{ value }]) => value);
  await expect.poll(modes).toEqual(['yolo']);
  record = { ...record, permissionMode: 'default' };
  await expect.poll(modes).toEqual(['yolo', 'default']);
  endLoading({});
  expect((await opening).isMidTurn).toBe(true);
});

it.each(['is still working', 'has finished'])(
  'sends a stop over the next connection if the agent %s',
  async (state) => {
    const { provider, acpSessionId } = await connect();
    const gate = gateIn(dir());
    const turn = prompt(provider, acpSessionId, [{ say: 'Before. ' }, { gate: gate.file }, { say: 'After.' }]);
    await expect.poll(() => turn.said).toBe('Before. ');
    workspaces.setScript({ now: 'cut' });
    await expect.poll(() => provider.isRunning).toBe(false);
    await provider.cancel(acpSessionId);
    await turn.ended;
    if (state === 'has finished') {
      gate.open();
      await expect.poll(agentLog).toContain('Before. After.');
    }
    await dial(provider);
    await expect.poll(() => received('session/cancel')).toHaveLength(1);
    const next = prompt(provider, acpSessionId, [{ say: 'Free again.' }]);
    await next.ended;
    expect([next.said, next.error]).toEqual(['Free again.', '']);
  },
);

it('refuses what a turn requests after it was stopped without a connection', async () => {
  const { provider, acpSessionId } = await connect();
  const [gate, laterGate] = [gateIn(dir()), gateIn(dir())];
  const request = (id: string, method: string, params: object) => ({
    line: JSON.stringify({ jsonrpc: '2.0', id, method, params: { sessionId: '$SESSION', ...params } }),
  });
  const options = [{ optionId: 'yes', name: 'Yes', kind: 'allow_once' }];
  const question = { mode: 'form', message: 'Which?', requestedSchema: { type: 'object', properties: {} } };
  const requests = [
    { gate: gate.file },
    request('permission', 'session/request_permission', { toolCall: { toolCallId: 'late' }, options }),
    request('question', 'elicitation/create', question),
    { gate: laterGate.file },
    request('later', 'session/request_permission', { toolCall: { toolCallId: 'later' }, options }),
  ];
  await prompt(provider, acpSessionId, [{ together: [requests, { stop: 'end_turn' }] }]).ended;

  const turn = prompt(provider, acpSessionId, [{ say: 'Working.' }, { gate: gateIn(dir()).file }]);
  await expect.poll(() => turn.said).toBe('Working.');
  workspaces.setScript({ now: 'cut' });
  await expect.poll(() => provider.isRunning).toBe(false);
  await provider.cancel(acpSessionId);
  await turn.ended;
  await dial(provider);
  const onPermissionRequest = vi.fn(async () => ({ outcome: 'selected' as const, optionId: 'yes' }));
  const handler = { onPermissionRequest, cancelPermissionRequests: () => ({ toolCallIds: [] }) };
  provider.setRequestHandler(acpSessionId, handler as unknown as AcpRequestHandler);
  gate.open();
  const answers = () => workspaces.received().flatMap(({ id, result }) => (typeof id === 'string' ? [result] : []));
  await expect.poll(answers).toEqual([{ outcome: { outcome: 'cancelled' } }, { action: 'cancel' }]);
  expect(onPermissionRequest).not.toHaveBeenCalled();

  // What comes later doesn't belong to the stopped turn.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + LATE_UPDATES_MS });
  laterGate.open();
  await expect.poll(() => onPermissionRequest.mock.calls.length).toBe(1);
});

it('ends a turn when this application closes its connection', async () => {
  await worker.createSession(address());
  const provider = client();
  const { state, close } = await dial(provider);
  const turn = prompt(provider, state.acpSessionId, [{ say: 'Working.' }, { gate: gateIn(dir()).file }]);
  await expect.poll(() => turn.said).toBe('Working.');
  close();
  provider.releaseAll(new LinkEndedError());
  await turn.ended;
  expect(turn.error).toContain('The session was disconnected');
});

/** From now on, the connection accepts messages, but the agent doesn't receive them. */
function loseMessages(provider: RemoteAcpProvider): AbortSignal {
  const { connection } = provider;
  const { signal } = connection!;
  const lost = Object.assign(new Error('lost'), { data: { kind: 'transport_failure' } });
  const prompt = () => new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(lost)));
  Object.assign(connection!, { cancel: async () => {}, prompt });
  return signal;
}

it('returns a prompt that was lost with its connection, and repeats the stop before it', async () => {
  const { provider, acpSessionId } = await connect();
  const steps = [{ say: 'Working.' }, { gate: gateIn(dir()).file }];
  const stopped = prompt(provider, acpSessionId, steps);
  await expect.poll(() => stopped.said).toBe('Working.');
  const signal = loseMessages(provider);
  await provider.cancel(acpSessionId);
  // The conversation already contains a prompt with this text.
  const later = prompt(provider, acpSessionId, steps);
  workspaces.setScript({ now: 'cut' });
  await expect.poll(() => signal.aborted).toBe(true);

  await dial(provider);
  await later.ended;
  expect(later.error).toContain('before the agent had received your message');
  await expect.poll(() => received('session/cancel')).toHaveLength(1);
});

it.each(['a steer', 'a prompt that has failed'])('returns a lost prompt even if it repeats %s', async (repeated) => {
  const { provider, acpSessionId } = await connect();
  const gate = gateIn(dir());
  const steered = prompt(provider, acpSessionId, [{ say: 'Begun.' }, { gate: gate.file }, 'steer 1']);
  await expect.poll(() => steered.said).toBe('Begun.');
  await provider.steer(acpSessionId, 'Go on');
  gate.open();
  await steered.ended;
  expect(steered.steers).toEqual(['Go on']);
  const failing = `/script ${JSON.stringify([{ fail: 'no model' }])}`;
  await prompt(provider, acpSessionId, failing).ended;

  const signal = loseMessages(provider);
  const lost = prompt(provider, acpSessionId, repeated === 'a steer' ? 'Go on' : failing);
  workspaces.setScript({ now: 'cut' });
  await expect.poll(() => signal.aborted).toBe(true);
  await dial(provider);
  await lost.ended;
  expect(lost.error).toContain('before the agent had received your message');
});

it('returns a lost prompt even if the agent has begun to work by itself meanwhile', async () => {
  const { provider, acpSessionId } = await connect();
  const gate = gateIn(dir());
  await prompt(provider, acpSessionId, `/script background ${gate.file}`).ended;
  const signal = loseMessages(provider);
  const lost = prompt(provider, acpSessionId, 'Go on');
  workspaces.setScript({ now: 'cut' });
  await expect.poll(() => signal.aborted).toBe(true);
  // The agent's own work lasts until the end of this test.
  workspaces.setAgentScript({ delayMs: 600_000 });
  gate.open();
  await expect.poll(agentLog).toContain(BASH_BACKGROUND_SETTLE);
  await dial(provider);
  await lost.ended;
  expect(lost.error).toContain('before the agent had received your message');
});

it('reports a steer that the agent has picked up without a connection, even if it repeats its prompt', async () => {
  const { provider, acpSessionId } = await connect();
  const gate = gateIn(dir());
  const text = `/script ${JSON.stringify([{ say: 'Begun.' }, { gate: gate.file }, 'steer 1'])}`;
  const turn = prompt(provider, acpSessionId, text);
  await expect.poll(() => turn.said).toBe('Begun.');
  await provider.steer(acpSessionId, text);
  workspaces.setScript({ now: 'cut' });
  await expect.poll(() => provider.isRunning).toBe(false);
  gate.open();
  await expect.poll(agentLog).toContain('take this into account');
  await dial(provider);
  await turn.ended;
  expect(turn.steers).toEqual([text]);
});

it('knows all prompts of the conversation, also those from before a restart', async () => {
  const { provider, acpSessionId } = await connect();
  for (const text of ['Go on', 'And now?']) await prompt(provider, acpSessionId, text).ended;
  const restarted = client();
  await dial(restarted);
  expect([provider.prompts, restarted.prompts]).toEqual([
    ['Go on', 'And now?'],
    ['Go on', 'And now?'],
  ]);
});

it('does not repeat a stop if the agent has received a later prompt', async () => {
  const { provider, acpSessionId } = await connect();
  const gate = gateIn(dir());
  const wait = { gate: gate.file };
  const stopped = prompt(provider, acpSessionId, [{ say: 'Stopped.' }, wait]);
  await expect.poll(() => stopped.said).toBe('Stopped.');
  await provider.cancel(acpSessionId);
  await stopped.ended;
  const later = prompt(provider, acpSessionId, [{ say: 'Later.' }, wait, { say: ' Done.' }]);
  await expect.poll(() => later.said).toBe('Later.');
  workspaces.setScript({ now: 'cut' });
  await expect.poll(() => provider.isRunning).toBe(false);

  await dial(provider);
  gate.open();
  await later.ended;
  expect(later.said).toBe('Later. Done.');
  expect(received('session/cancel')).toHaveLength(1);
});

it('shows that the agent is working if it refuses a prompt for that reason', async () => {
  const { provider, acpSessionId } = await connect();
  provider.attachSessionStream(acpSessionId, {});
  const running = prompt(provider, acpSessionId, [{ say: 'Busy.' }, { gate: gateIn(dir()).file }]);
  await expect.poll(() => running.said).toBe('Busy.');
  const refused = prompt(provider, acpSessionId, 'Hello');
  await refused.ended;
  expect(refused.error).toContain('still working');
  expect(runs).toEqual([EXT_BACKGROUND_RUN_START_NOTIFICATION]);
});

it('does not stop what the agent begins after a stopped turn', async () => {
  const { provider, acpSessionId } = await connect();
  provider.attachSessionStream(acpSessionId, {});
  const command = gateIn(dir());
  const steps = [`background ${command.file}`, { say: 'Stopped.' }, { gate: gateIn(dir()).file }];
  const stopped = prompt(provider, acpSessionId, steps);
  await expect.poll(() => stopped.said).toContain('Stopped.');
  await provider.cancel(acpSessionId);
  await stopped.ended;
  workspaces.setAgentScript({ delayMs: 60_000 });
  command.open();
  await expect.poll(() => runs).toEqual([EXT_BACKGROUND_RUN_START_NOTIFICATION]);
  workspaces.setScript({ now: 'cut' });
  await expect.poll(() => provider.isRunning).toBe(false);

  await dial(provider);
  expect(runs).toEqual([EXT_BACKGROUND_RUN_START_NOTIFICATION, EXT_BACKGROUND_RUN_START_NOTIFICATION]);
  expect(received('session/cancel')).toHaveLength(1);
});

it('gives the agent no access to files and commands on this computer', async () => {
  await worker.createSession(address());
  const provider = client();
  const { state } = await dial(provider);
  const onReadFile = vi.fn();
  const onTerminalCreate = vi.fn();
  const handler = { onReadFile, onTerminalCreate, cancelPermissionRequests: () => ({ toolCallIds: [] }) };
  provider.setRequestHandler(state.acpSessionId, handler as unknown as AcpRequestHandler);
  const turn = prompt(provider, state.acpSessionId, [
    { request: 'fs/read_text_file', params: { path: '/etc/hostname' } },
    { request: 'terminal/create', params: { command: 'id' } },
  ]);
  await turn.ended;
  expect(turn.said.match(/method not found/gi)).toHaveLength(2);
  expect([onReadFile, onTerminalCreate].flatMap(({ mock }) => mock.calls)).toEqual([]);
});

it('rejects a message that is too long for the connection, and sends the next one', async () => {
  await worker.createSession(address());
  const provider = client();
  const { state } = await dial(provider);
  const long = prompt(provider, state.acpSessionId, 'x'.repeat(2 ** 21));
  await long.ended;
  expect(long.error).toBe("client message exceeds the worker's 1 MiB line cap");
  await dial(provider);
  const short = prompt(provider, state.acpSessionId, [{ say: 'Hello.' }]);
  await short.ended;
  expect([short.said, short.error]).toEqual(['Hello.', '']);
});

it('reports why a session cannot be connected', async () => {
  const provider = client();
  await expect(dial(provider)).rejects.toThrow(/is gone — it was deleted or never existed/);
  await worker.createSession(address());

  workspaces.setAgentScript({ methods: { 'session/new': { error: { code: -32000, message: 'no room' } } } });
  await expect(dial(provider)).rejects.toThrow(
    new RemoteSessionError(
      "Could not attach to the session on remote workspace 'harbour' Retry — if it keeps failing, check the workspace and reconnect it.",
    ),
  );
  record.acpSessionId = 'forgotten';
  await expect(dial(provider)).rejects.toThrow(RemoteSessionLostError);

  workspaces.setAgentScript({ methods: { initialize: { never: true } } });
  const overtaken = dial(provider);
  await expect.poll(() => received('initialize')).toHaveLength(3);
  workspaces.setScript({ now: 4002 });
  await expect(overtaken).rejects.toThrow(RemoteSessionTakenOverError);
  expect(provider.isRunning).toBe(false);
});

it('says why the connection has ended, even if the agent was waiting for an answer', async () => {
  await worker.createSession(address());
  const provider = client();
  const { state, closed } = await dial(provider);
  const onPermissionRequest = vi.fn(async () => {
    await closed;
    return { outcome: 'cancelled' as const };
  });
  const handler = { onPermissionRequest, cancelPermissionRequests: () => ({ toolCallIds: [] }) };
  provider.setRequestHandler(state.acpSessionId, handler as unknown as AcpRequestHandler);
  const turn = prompt(provider, state.acpSessionId, [{ run: 'true' }]);
  await expect.poll(() => onPermissionRequest.mock.calls).toHaveLength(1);
  workspaces.setScript({ now: 4002 });
  await turn.ended;
  expect(turn.error).toMatch(/^the remote session was taken over/);
});

it('ignores the late end of an older connection', async () => {
  await worker.createSession(address());
  const provider = client();
  const first = await dial(provider);
  // The worker accepts only one client at a time.
  await dial(provider);
  expect((await first.closed).error).toBeInstanceOf(RemoteSessionTakenOverError);
  const turn = prompt(provider, first.state.acpSessionId, [{ say: 'Still here.' }]);
  await turn.ended;
  expect(turn.said).toBe('Still here.');
  const last = prompt(provider, first.state.acpSessionId, [{ exit: 1 }]);
  await last.ended;
  // The message must not promise that the connection will be restored.
  expect(last.error).toMatch(/^the remote session's harness exited/);
  await expect(dial(provider)).rejects.toThrow(/is no longer running/);
});
