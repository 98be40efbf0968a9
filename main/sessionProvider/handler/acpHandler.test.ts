// Tests the handler with the real client and the scripted agent as a child process. Only the session start is reduced
// to what the handler needs.
import { existsSync, mkdirSync, mkdtempSync, readFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { cloneDefaultConfig } from '@/shared/types/config';
import type { Session } from '@/shared/types/session';
import { harnessExecutable } from '@/test/doubles/harness/executable';
import { gateIn } from '@/test/doubles/harness/gate';
import type { Script } from '@/test/doubles/harness/script';
import { isRunning } from '@/test/support/processes';
import { sessionCallbackSpies } from '@/test/support/sessionCallbackSpies';
import { removeDir } from '@/test/support/tempDir';
import type { LocalSessionProvider, RemoteSessionProvider, SessionCallbacks, SessionState } from '../types';
import { AcpHandler } from './acpHandler';
import type { AcpHandlerOptions, ApprovalPrompt, SessionStartDeps } from './handlerTypes';
import { SessionRegistry } from './sessionRegistry';
import { createOrLoadSession } from './sessionState';
import { TerminalManager } from './terminalManager';

let executable: string;
let home: string;
let registry: SessionRegistry;
let handler: AcpHandler;
let terminalManager: TerminalManager;
let config: ReturnType<typeof cloneDefaultConfig>;
let events: MainEvent[];
let callbacks: SessionCallbacks;
let invalidated: (string | undefined)[];
/** Runs between the agent's response and the binding of the session. */
let whileBinding: (() => Promise<void>) | undefined;

beforeAll(async () => {
  executable = await harnessExecutable();
});

beforeEach(() => {
  home = mkdtempSync(path.join(tmpdir(), 'acp-handler-'));
  for (const name of ['one', 'two']) mkdirSync(path.join(home, name));
  config = cloneDefaultConfig();
  events = [];
  invalidated = [];
  whileBinding = undefined;
  callbacks = sessionCallbackSpies();
  registry = new SessionRegistry();
  terminalManager = new TerminalManager();
  script({});
});

afterEach(async () => {
  await handler.dispose();
  await removeDir(home);
});

/** The script is part of the configuration, so a new script also means a new agent. */
function script(rest: Script): void {
  config.vexel = {
    executablePath: executable,
    env: {
      HOME: home,
      VEXEL_SCRIPT: JSON.stringify({ delayMs: 0, ...rest }),
      VEXEL_SCRIPT_RECORD: path.join(home, 'record'),
    },
  };
}

const record = (): Record<string, unknown>[] =>
  readFileSync(path.join(home, 'record'), 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line) as Record<string, unknown>);
const received = (method: string) => record().filter((entry) => entry.method === method);
const harnessPids = () =>
  record()
    .filter(({ event }) => event === 'start')
    .map(({ pid }) => Number(pid));

/** What a provider needs so that its agent can be stopped. */
const stoppable = {
  cancel: async () => {},
  disconnectSubagents: () => {},
  dispose: async () => true,
  getSubagentContext: () => undefined,
  hasActiveWork: () => false,
};

function startHandler(rest: Partial<AcpHandlerOptions> = {}): void {
  const createSessionStart = (deps: SessionStartDeps): ReturnType<AcpHandlerOptions['createSessionStart']> => ({
    resolve: async () => ({ kind: 'local', tracked: null }),
    start: async ({ acpSessionId, ...request }) => {
      const tracked = acpSessionId ? deps.localTracked(acpSessionId) : null;
      if (tracked) return { kind: 'local', state: tracked };
      const provider = deps.getOrCreateProvider();
      const guard = deps.beginStart();
      try {
        const state = await createOrLoadSession(provider, { ...request, acpSessionId });
        await whileBinding?.();
        if (guard.isStale()) return { kind: 'local', state: null };
        registry.setTracked(state.acpSessionId, state);
        return { kind: 'local', state };
      } finally {
        guard.release();
      }
    },
  });
  const host = {
    runtime: { isPackaged: false },
    paths: { tavrinSkillsDir: () => path.join(home, 'skills') },
    fs: {
      readFile: (file: string) => fs.readFile(file),
      writeFile: (file: string, bytes: Uint8Array) => fs.writeFile(file, bytes),
      exists: async (file: string) => existsSync(file),
    },
    editor: { openFile: async () => {} },
    emit: (event: MainEvent) => void events.push(event),
  };
  handler = new AcpHandler({ getConfig: () => config }, terminalManager, host, {
    registry,
    sessionStore: { get: async () => null },
    createSessionStart,
    onDiscoveryInvalidated: (cwd) => invalidated.push(cwd),
    ...rest,
  });
  handler.initialize(callbacks);
}

async function bind(sessionId: string, acpSessionId?: string, folder = 'one'): Promise<SessionState> {
  const result = await handler.ensureSession({
    cwd: path.join(home, folder),
    sessionId,
    acpSessionId,
    applyMemoryDefault: false,
  });
  if (result.kind !== 'local' || !result.state) throw new Error('not bound');
  return result.state;
}

interface Turn {
  text: string;
  ended: string;
  prompts: ApprovalPrompt[];
  done: Promise<void>;
}

function send(acpSessionId: string, text: string): Turn {
  const turn: Turn = { text: '', ended: '', prompts: [], done: Promise.resolve() };
  const requestHandler = handler.createRequestHandler((prompt) => turn.prompts.push(prompt));
  turn.done = handler.sendMessage(
    acpSessionId,
    [{ type: 'text', text }],
    {
      onToken: (token) => (turn.text += token),
      onDone: (reason) => (turn.ended ||= reason),
      onError: (error) => (turn.ended ||= `error: ${error}`),
    },
    requestHandler,
  );
  return turn;
}

describe('sessions and prompts', () => {
  it('serves the sessions of all folders with one agent until the configuration changes', async () => {
    startHandler();
    expect([handler.isReady(), handler.getProvider()]).toEqual([false, null]);
    const [one, two] = await Promise.all([bind('s1'), bind('s2', undefined, 'two')]);
    const [first, second] = [send(one.acpSessionId, '/script state'), send(two.acpSessionId, '/script state')];
    await Promise.all([first.done, second.done]);
    expect(first).toMatchObject({ ended: 'end_turn', text: expect.stringContaining(path.join(home, 'one')) });
    expect(second.text).toContain(path.join(home, 'two'));
    expect(handler.getSessionState('s2')).toBe(two);
    expect([handler.isReady(), handler.agentSupportsImages(one.acpSessionId)]).toEqual([true, true]);
    expect(harnessPids()).toHaveLength(1);

    script({ signedIn: false });
    expect((await handler.signIn.getAuthStatus()).status).toBe('unauthenticated');
    expect(registry.trackedCount()).toBe(0);
    expect(harnessPids()).toHaveLength(2);
    await handler.dispose();
    // Both have exited, including the one that the new configuration replaced.
    for (const pid of harnessPids()) expect(isRunning(pid)).toBe(false);
  });

  it('passes permission requests on, and cancels the open ones when the turn is cancelled', async () => {
    startHandler();
    const { acpSessionId } = await bind('s1');
    const turn = send(acpSessionId, 'two permissions');
    await expect.poll(() => turn.prompts).toHaveLength(2);
    expect(turn.prompts[0]).toMatchObject({ sessionId: 's1', name: 'execute' });
    expect(handler.restartGate.isBusy()).toBe(true);
    handler.resolveApproval(turn.prompts[0]?.approvalId ?? '', 'allow_once');
    await handler.cancelTurn(acpSessionId);
    await turn.done;
    expect(turn.ended).toBe('cancelled');
    expect(callbacks.onPermissionRequestsCancelled).toHaveBeenCalledExactlyOnceWith(acpSessionId, [
      turn.prompts[1]?.toolCallId,
    ]);
    expect(handler.restartGate.busyBreakdown()).toEqual([]);
    expect(handler.getSessionState('s1')).not.toBeNull();
  });

  it('continues the conversation with a new agent after the old one has crashed', async () => {
    startHandler();
    const closed = vi.fn();
    handler.onSessionClosed(closed);
    handler.setSessionStreamFactory(() => ({}));
    const { acpSessionId } = await bind('s1');
    await handler.ensureDiscoverySession(home);
    const command = terminalManager.create('sleep', { args: ['60'], cwd: home });
    const { proc } = terminalManager.get(command)!;
    const dying = send(acpSessionId, 'die 1');
    await dying.done;
    expect(dying).toMatchObject({
      text: 'This sentence has a beginning, and then',
      ended: expect.stringMatching(/^error: ./),
    });
    await expect.poll(() => [registry.trackedCount(), registry.isDiscoverySessionInitialized()]).toEqual([0, false]);
    expect(closed).toHaveBeenCalledExactlyOnceWith('s1', undefined);
    // The commands that the agent had started end with it, because nothing else would end them.
    await expect.poll(() => proc.signalCode).toBe('SIGTERM');

    const again = await bind('s1', acpSessionId);
    expect(again.acpSessionId).toBe(acpSessionId);
    const turn = send(acpSessionId, '/script state');
    await turn.done;
    expect(turn.ended).toBe('end_turn');
    expect(received('session/load')).toHaveLength(1);
    expect(harnessPids()).toHaveLength(2);
  });

  it('does not bind a session whose agent has crashed, even if the next one is already running', async () => {
    startHandler();
    whileBinding = async () => {
      process.kill(harnessPids()[0]!, 'SIGKILL');
      await expect.poll(() => handler.isReady()).toBe(false);
      await handler.ensureInitialized();
    };
    await expect(bind('s1')).rejects.toThrow('The agent has stopped');
    expect(handler.getSessionState('s1')).toBeNull();
  });

  it.each([
    ['its session is closed', () => handler.closeSession('s1')],
    ['its agent crashes', () => process.kill(harnessPids()[0]!, 'SIGKILL')],
  ])('ends a permission request that has outlived its turn when %s', async (_, end) => {
    startHandler();
    const { acpSessionId } = await bind('s1');
    const ask = {
      request: 'session/request_permission',
      params: {
        toolCall: { toolCallId: 't' },
        options: [{ optionId: 'once', name: 'Allow once', kind: 'allow_once' }],
      },
    };
    const turn = send(acpSessionId, `/script ${JSON.stringify([{ together: [ask, { stop: 'end_turn' }] }])}`);
    await turn.done;
    expect(handler.restartGate.busyBreakdown()).toEqual(['pendingPermissions=1']);
    await end();
    await expect.poll(() => handler.restartGate.busyBreakdown()).toEqual([]);
    expect(callbacks.onPermissionRequestsCancelled).toHaveBeenCalledExactlyOnceWith(acpSessionId, ['t']);
  });

  it('changes the options of a session and updates its state', async () => {
    startHandler();
    const state = await bind('s1');
    const other = state.availableModels.find(({ modelId }) => modelId !== state.modelId)?.modelId ?? '';
    expect(await handler.setModel(state.acpSessionId, other)).toBe(true);
    expect(await handler.setModel(state.acpSessionId, other)).toBe(false);
    expect(state.modelId).toBe(other);
    expect(await handler.setSessionConfigOption(state.acpSessionId, { configId: 'mode', value: 'plan' })).toBe(true);
    expect(state.permissionMode).toBe('plan');
    expect(await handler.setSessionConfigOption(state.acpSessionId, { configId: 'nonsense', value: 'x' })).toBe(false);
    expect(await handler.setSessionConfigOption('unbound', { configId: 'mode', value: 'plan' })).toBe(false);
  });

  it('closes the conversation of a closed session, but only forgets a cancelled one', async () => {
    startHandler();
    const closed = vi.fn();
    handler.onSessionClosed(() => {
      throw new Error('a broken listener');
    });
    handler.onSessionClosed(closed);
    const [one, two] = [await bind('s1'), await bind('s2')];
    await handler.cancelSession('s1');
    await handler.closeSession('s2');
    expect(registry.trackedCount()).toBe(0);
    expect(received('session/close').map(({ params }) => params)).toEqual([{ sessionId: two.acpSessionId }]);
    expect(closed).toHaveBeenCalledExactlyOnceWith('s2', two.acpSessionId);
    // Cancelling a turn after its session was closed is harmless.
    await handler.cancelTurn(two.acpSessionId);
    expect((await bind('s1', one.acpSessionId)).acpSessionId).toBe(one.acpSessionId);
  });
});

describe('while a turn runs', () => {
  it('accepts a steer', async () => {
    startHandler();
    const { acpSessionId } = await bind('s1');
    await expect(handler.steer('unbound', 'x')).rejects.toThrow('steer: no active ACP session to steer');
    const gate = gateIn(home);
    const turn = send(acpSessionId, `/script ${JSON.stringify([{ say: 'Step 1' }, { gate: gate.file }])}`);
    await expect.poll(() => turn.text).toContain('Step 1');
    expect((await handler.steer('s1', 'look left')).status).toBe('injected');
    gate.open();
    await turn.done;
  });

  it("removes a subagent's request from the screen when the agent is forced to restart", async () => {
    startHandler();
    const { acpSessionId } = await bind('s1');
    const turn = send(acpSessionId, '/script subagent');
    await expect.poll(() => turn.prompts).toHaveLength(1);
    // Once the session is no longer bound, the application can't assign a report to it, so later reports don't count.
    const reported: unknown[] = [];
    const tell = (...args: unknown[]) => void (registry.getSessionId(acpSessionId) && reported.push(args));
    vi.mocked(callbacks.onPermissionRequestsCancelled!).mockImplementation(tell);
    vi.mocked(callbacks.onSubagentDisconnected).mockImplementation(tell);
    await handler.restartGate.restart({ force: true });
    const { toolCallId, subagentSessionId } = turn.prompts[0]!;
    expect(reported).toEqual([[acpSessionId, [toolCallId], subagentSessionId], [acpSessionId]]);
  });

  it("keeps the agent if a known folder's options are requested after the configuration has changed", async () => {
    startHandler();
    const [{ acpSessionId }, known] = await Promise.all([bind('s1'), handler.ensureDiscoverySession(home)]);
    send(acpSessionId, 'hang');
    script({ signedIn: true });
    expect(await handler.ensureDiscoverySession(home)).toBe(known);
    expect(handler.getSessionState('s1')).not.toBeNull();
  });

  it('defers a restart until the turn has ended', async () => {
    const onRestarted = vi.fn();
    startHandler({ onRestarted });
    const { acpSessionId } = await bind('s1');
    const turn = send(acpSessionId, 'hang');
    expect(await handler.restartGate.restart()).toBe('busy');
    handler.restartGate.setPendingRestart();
    await handler.cancelTurn(acpSessionId);
    await turn.done;
    await handler.restartGate.maybeFirePendingRestart();
    expect(onRestarted).toHaveBeenCalledOnce();
    expect([registry.trackedCount(), handler.restartGate.getRestartGeneration(), invalidated]).toEqual([
      0,
      1,
      [undefined],
    ]);
  });
});

it('compacts, renames and sets the thinking level if the agent supports it', async () => {
  startHandler();
  const state = await bind('s1');
  expect(await handler.compactSession('s1', 'keep the plan')).toMatchObject({ status: 'completed' });
  expect(await handler.abortCompaction('s1')).toMatchObject({ status: 'notCompacting' });
  await handler.setSessionTitle('s1', 'A title');
  expect(received('_vexel/set_session_title')[0]?.params).toEqual({ sessionId: state.acpSessionId, title: 'A title' });

  const model = state.availableModels.find(({ thinking }) => thinking?.availability === 'multiple');
  const [low, high] = (model?.thinking?.levels ?? []) as string[];
  const answers = [low, high].map((level) =>
    handler.setModelThinking(state.acpSessionId, model?.modelId ?? '', level ?? ''),
  );
  // The second request replaced the first.
  expect(await Promise.all(answers)).toEqual([false, true]);
  expect(state.modelId).toBe(model?.modelId);
  expect(callbacks.onConfigOptionUpdate).toHaveBeenLastCalledWith(state.acpSessionId, state.configOptions, true);

  script({ vendorCapabilities: { set_session_title: null, modelThinking: null } });
  await handler.ensureInitialized();
  const plain = await bind('s1');
  await expect(handler.setSessionTitle('s1', 'Another')).rejects.toThrow(
    'agent does not advertise _vexel/set_session_title',
  );
  expect(await handler.readModelThinking(plain.acpSessionId)).toBe(false);
});

it('keeps a remote session when the agent restarts, and closes it only in its workspace', async () => {
  const remoteSessionAttach = { stopSession: vi.fn(), stopAll: vi.fn() };
  const local = { closeSession: vi.fn(), ...stoppable } as unknown as LocalSessionProvider;
  const provider = {
    attachSessionStream: () => {},
    compact: () => new Promise(() => {}),
    detachSession: vi.fn(),
    getSubagentContext: () => undefined,
  } as unknown as RemoteSessionProvider;
  const state = { id: 'attached', acpSessionId: 'there', configOptions: [] as unknown[] } as SessionState;
  const environments: Record<string, Session['environment']> = {
    attaching: { kind: 'remote', workspaceId: 'w' },
    here: { kind: 'local' },
  };
  startHandler({
    remoteSessionAttach,
    createProvider: () => local,
    sessionStore: {
      async get(id) {
        if (!environments[id]) throw new Error('unreadable');
        return { environment: environments[id] } as Session;
      },
    },
    createSessionStart: ({ getOrCreateProvider }) => ({
      resolve: async () => ({ kind: 'remote-live', state, provider }),
      async start() {
        getOrCreateProvider();
        return { kind: 'remote-attached', state, provider };
      },
    }),
  });
  const attach = () => handler.ensureSession({ cwd: '', sessionId: 'attached', applyMemoryDefault: false });
  await attach();
  void handler.compactSession('attached');
  expect(await handler.restartGate.restart()).toBe('reloaded');
  expect(remoteSessionAttach.stopAll).not.toHaveBeenCalled();
  expect(handler.getSessionState('attached')).toBe(state);
  await attach();

  await handler.closeSession('attached', 'there');
  await handler.closeSession('attaching', 'its conversation');
  expect(local.closeSession).not.toHaveBeenCalled();
  await handler.closeSession('here', 'a');
  await handler.closeSession('unreadable', 'b');
  expect(remoteSessionAttach.stopSession.mock.calls).toEqual([['attached'], ['attaching'], ['unreadable']]);
  expect(provider.detachSession).toHaveBeenCalledExactlyOnceWith('there');
  expect(vi.mocked(local.closeSession).mock.calls).toEqual([['a'], ['b']]);
  expect(handler.getSessionState('attached')).toBeNull();
});

describe('discovery sessions', () => {
  it('creates one for each folder, shared by all callers', async () => {
    startHandler();
    const [one, again] = await Promise.all([
      handler.ensureDiscoverySession(home),
      handler.ensureDiscoverySession(home),
    ]);
    expect(one).toBe(again);
    expect(received('session/new')).toHaveLength(1);
    expect(await handler.getProviderCapabilities(home)).toMatchObject({ models: one?.availableModels });
    handler.disposeDiscoverySession(home);
    await expect.poll(() => received('session/close')).toHaveLength(1);
    expect([registry.getDiscovery(home), invalidated]).toEqual([null, [home]]);

    script({ methods: { 'session/new': { error: { code: -32603, message: 'no room' } } } });
    await handler.followConfig();
    expect((await handler.getProviderCapabilities(home)).error?.message).toContain('no room');
    expect(registry.getDiscoveryPromise(home)).toBeNull();
  });

  it('ignores the late answer of a stopped agent, and an answer for a folder that is no longer used', async () => {
    let answer: (value: { sessionId: string }) => void = () => {};
    const closeSession = vi.fn(async () => {});
    const newSession = () => new Promise((resolve) => (answer = resolve));
    const provider = { newSession, closeSession, ...stoppable } as unknown as LocalSessionProvider;
    startHandler({ createProvider: () => provider });

    const stopped = handler.ensureDiscoverySession(home);
    await handler.dispose();
    answer({ sessionId: 'a' });
    expect(await stopped).toBeNull();
    expect(closeSession).not.toHaveBeenCalled();

    const gone = handler.ensureDiscoverySession(home);
    handler.disposeDiscoverySession(home);
    answer({ sessionId: 'b' });
    expect(await gone).toBeNull();
    expect(closeSession).toHaveBeenCalledExactlyOnceWith('b');
    expect(registry.getDiscovery(home)).toBeNull();
  });
});
