// Tests the provider with a real child process: the scripted agent.
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import {
  EXT_AGENT_ACTIVITY_NOTIFICATION,
  EXT_BACKGROUND_RUN_START_NOTIFICATION,
  EXT_COMPACT_ABORT_METHOD,
} from '@/shared/acp/vendor';
import { harnessExecutable } from '@/test/doubles/harness/executable';
import { gateIn } from '@/test/doubles/harness/gate';
import type { Script } from '@/test/doubles/harness/script';
import { isRunning } from '@/test/support/processes';
import { sessionCallbackSpies } from '@/test/support/sessionCallbackSpies';
import { useTempDir } from '@/test/support/tempDir';
import { flushAcpTrace, setAcpLogDir } from '../process/acpTrace';
import type { AcpRequestHandler, StreamCallbacks } from '../types';
import { AcpSessionProvider } from './acpSessionProvider';
import { INITIALIZE_TIMEOUT_MS } from './harnessConnection';

const tempDir = useTempDir();
let executable: string;
const providers: AcpSessionProvider[] = [];

beforeAll(async () => {
  executable = await harnessExecutable();
});
beforeEach(() => vi.spyOn(console, 'debug').mockImplementation(() => {}));
afterEach(async () => {
  vi.useRealTimers();
  await Promise.all(providers.splice(0).map((provider) => provider.dispose()));
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

/** `script` defines what the agent does. It can also be the path of a file, which may change during the test. */
function start(script: Script | string = {}, command = executable) {
  const callbacks = sessionCallbackSpies();
  const record = path.join(tempDir(), 'record.jsonl');
  const env = {
    HOME: tempDir(),
    VEXEL_SCRIPT: typeof script === 'string' ? script : JSON.stringify({ delayMs: 0, ...script }),
    VEXEL_SCRIPT_RECORD: record,
  };
  const userSkillsDir = path.join(tempDir(), 'skills');
  const provider = new AcpSessionProvider({ vexel: { executablePath: command, env } }, tempDir(), callbacks, true, {
    userSkillsDir,
  });
  providers.push(provider);
  const records = () =>
    readFileSync(record, 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line) as Record<string, unknown>);
  return { provider, callbacks, records };
}

/** Records the stream of a turn in `seen`. */
function turn() {
  const seen = { text: '', kinds: [] as string[], errors: [] as (string | undefined)[][], done: [] as string[] };
  const note = (kind: string) => {
    if (seen.kinds.at(-1) !== kind) seen.kinds.push(kind);
  };
  const callbacks: StreamCallbacks = {
    onToken(text) {
      seen.text += text;
      note('text');
    },
    onThinkToken: () => note('thought'),
    onToolCall: () => note('tool'),
    onToolCallUpdate: () => note('update'),
    onError: (text, detail, turnError) => seen.errors.push([text, turnError?.kind]),
    onDone: (stopReason) => seen.done.push(stopReason),
  };
  return { seen, callbacks };
}

async function send(provider: AcpSessionProvider, sessionId: string, text: string) {
  const { seen, callbacks } = turn();
  await provider.sendMessage(sessionId, [{ type: 'text', text }], callbacks);
  return seen;
}

const handler = (members: Partial<AcpRequestHandler>) => members as AcpRequestHandler;

/** A step in which the agent asks the user something in any of its sessions. */
function question(sessionId: string, id: string) {
  const requestedSchema = { type: 'object', properties: { confirm: { type: 'boolean' } } };
  const params = { sessionId, mode: 'form', message: 'Go on?', requestedSchema };
  return { line: JSON.stringify({ jsonrpc: '2.0', id, method: 'elicitation/create', params }) };
}

describe('a running agent', () => {
  it('serves sessions opened at the same time with one process and streams a turn in order', async () => {
    const { provider, callbacks, records } = start();
    const [one, two] = await Promise.all([provider.newSession(tempDir()), provider.newSession(tempDir())]);
    expect(one.sessionId).not.toBe(two.sessionId);

    const seen = await send(provider, one.sessionId, '/script tools');
    expect(seen.kinds.slice(0, 4)).toEqual(['thought', 'text', 'tool', 'update']);
    expect(seen).toMatchObject({ text: expect.stringMatching(/timeout\.$/), errors: [], done: ['end_turn'] });
    expect(callbacks.onUsageUpdate).toHaveBeenCalledWith(one.sessionId, {
      used: expect.any(Number),
      size: expect.any(Number),
    });
    expect(callbacks.onReadiness).toHaveBeenCalledExactlyOnceWith(true);

    const [started, ...messages] = records();
    expect(started).toMatchObject({
      argv: [
        '--mode',
        'acp',
        '--additional-skill-paths',
        expect.any(String),
        '--additional-skill-paths',
        path.join(tempDir(), 'skills'),
      ],
      env: { VEXEL_NO_UPDATE_CHECK: '1' },
    });
    const initialize = messages.filter(({ method }) => method === 'initialize');
    expect(initialize).toHaveLength(1);
    const { clientCapabilities } = initialize[0]!.params as { clientCapabilities: object };
    expect(clientCapabilities).toMatchObject({
      elicitation: { form: {} },
      subagents: {},
      terminal: true,
      _meta: { vexel: { backgroundRuns: true } },
    });
  });

  it('ignores unknown updates and refuses unknown requests', async () => {
    const { provider, callbacks } = start();
    const { sessionId } = await provider.newSession(tempDir());
    const seen = await send(provider, sessionId, '/script strange');
    expect(seen.text).toContain('Method not found');
    expect(callbacks.onExtNotification).toHaveBeenCalledWith(sessionId, '_vexel/never_heard_of', {
      sessionId,
      answer: 42,
    });
    expect(provider.hasActiveWork()).toBe(false);
  });

  it('fails only the request whose message cannot be written', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const { provider } = start();
    const [one, two] = await Promise.all([provider.newSession(tempDir()), provider.newSession(tempDir())]);
    // Fails like text whose JSON exceeds the maximum length of a string, but much faster.
    const unwritable = 1n as never;
    provider.setRequestHandler(one.sessionId, handler({ onReadFile: async () => ({ content: unwritable }) }));
    expect((await send(provider, one.sessionId, '/script [{"read":"a"},{"say":"Done"}]')).text).toContain('Done');
    provider.setRequestHandler(one.sessionId, null);
    const { errors } = await send(provider, one.sessionId, unwritable);
    expect(errors).toEqual([['This is too large to send to the agent.', undefined]]);
    expect((await send(provider, two.sessionId, '/script [{"say":"Still here"}]')).text).toBe('Still here');
  });

  it('delivers the text after a cancellation to the cancelled turn, not to the session', async () => {
    const { provider } = start();
    const { sessionId } = await provider.newSession(tempDir());
    const own = vi.fn();
    provider.attachSessionStream(sessionId, { onToken: own });
    const { seen, callbacks } = turn();
    const sent = provider.sendMessage(sessionId, [{ type: 'text', text: '/script cancel late updates' }], callbacks);
    await expect.poll(() => seen.text).not.toBe('');
    // On a busy machine the text may arrive so late that it would count as new work.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    await provider.cancel(sessionId);
    await sent;
    expect(seen.done).toEqual(['cancelled']);
    await expect.poll(() => seen.text).toMatch(/still come\.$/);
    expect(own).not.toHaveBeenCalled();
  });

  it('declines what the agent asks before it has noticed a cancellation', async () => {
    const { provider, callbacks, records } = start();
    const [stopped, other] = await Promise.all([provider.newSession(tempDir()), provider.newSession(tempDir())]);
    const { sessionId } = stopped;
    void provider.sendMessage(sessionId, [{ type: 'text', text: '/script ignore cancel' }], turn().callbacks);
    await provider.cancel(sessionId);
    await send(provider, other.sessionId, `/script ${JSON.stringify([question(sessionId, 'late')])}`);
    await expect.poll(() => records().find(({ id }) => id === 'late')).toMatchObject({ result: { action: 'cancel' } });
    expect(callbacks.onElicitation).not.toHaveBeenCalled();
  });

  it('declines what the agent asks after its own work was stopped, but not once it has begun something new', async () => {
    vi.useFakeTimers({ toFake: ['Date'] });
    const { provider, callbacks, records } = start();
    const [stopped, other] = await Promise.all([provider.newSession(tempDir()), provider.newSession(tempDir())]);
    const { sessionId } = stopped;
    await provider.cancel(sessionId);
    const begin = JSON.stringify({
      jsonrpc: '2.0',
      method: EXT_BACKGROUND_RUN_START_NOTIFICATION,
      params: { sessionId },
    });
    const steps = [question(sessionId, 'late'), { line: begin }, question(sessionId, 'new')];
    await send(provider, other.sessionId, `/script ${JSON.stringify(steps)}`);
    await expect.poll(() => records().find(({ id }) => id === 'late')).toMatchObject({ result: { action: 'cancel' } });
    await expect.poll(() => callbacks.onElicitation.mock.calls).toHaveLength(1);
  });

  it('ends a cancelled turn after half a minute if the agent never does', async () => {
    const { provider } = start({ methods: { 'session/prompt': { never: true } } });
    const { sessionId } = await provider.newSession(tempDir());
    const { seen, callbacks } = turn();
    const sent = provider.sendMessage(sessionId, [{ type: 'text', text: 'Hello' }], callbacks);
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    await provider.cancel(sessionId);
    vi.advanceTimersByTime(30_000);
    vi.useRealTimers();
    await sent;
    expect(seen.done).toEqual(['cancelled']);
  });

  it("ends an aborted compaction even if the agent doesn't know about it", async () => {
    const methods = { [EXT_COMPACT_ABORT_METHOD]: { result: { status: 'notCompacting' } } };
    const { provider, callbacks } = start({ compaction: { gate: gateIn(tempDir()).file }, methods });
    const { sessionId } = await provider.newSession(tempDir());
    const reports = () =>
      callbacks.onExtNotification.mock.calls.flatMap(([id, method, { kind }]) =>
        id === sessionId && method === EXT_AGENT_ACTIVITY_NOTIFICATION ? [kind] : [],
      );
    const compacting = provider.compact(sessionId);
    await expect.poll(reports).toEqual(['compaction_start']);
    await provider.abortCompaction(sessionId).catch(() => {});
    expect(await compacting).toEqual({ status: 'cancelled' });
    expect(reports()).toEqual(['compaction_start', 'compaction_end']);
  });

  it("passes a subagent's permission request to its parent's handler, with a link to the subagent", async () => {
    const { provider, callbacks } = start();
    const { sessionId } = await provider.newSession(tempDir());
    const onPermissionRequest = vi.fn<AcpRequestHandler['onPermissionRequest']>((_, __, [option]) =>
      Promise.resolve({ outcome: 'selected', optionId: option!.optionId }),
    );
    provider.setRequestHandler(
      sessionId,
      handler({
        onPermissionRequest,
        cancelPermissionRequests: () => ({ toolCallIds: [], childToolCallIds: new Map() }),
      }),
    );
    const seen = await send(provider, sessionId, '/script subagent');

    const [child, toolCall, , parent] = onPermissionRequest.mock.calls[0]!;
    expect(parent).toBe(sessionId);
    expect(toolCall.content?.at(-1)).toEqual({ type: 'session', sessionId: child });
    expect(seen.text).not.toContain('I’ll count the files');
    expect(callbacks.onSubagentNotification).toHaveBeenCalledWith(
      sessionId,
      expect.objectContaining({ sessionId: child }),
      expect.any(AbortSignal),
    );
    // The subagents may still send requests between turns.
    provider.setRequestHandler(sessionId, null);
    expect(provider.getSubagentContext(child)).toEqual({
      title: 'Count the files',
      parentSessionId: sessionId,
      cwd: tempDir(),
    });
  });

  it('passes questions on and forgets one that the agent withdraws', async () => {
    const { provider, callbacks } = start();
    const { sessionId } = await provider.newSession(tempDir());
    callbacks.onElicitation.mockImplementationOnce((id: string) =>
      provider.resolveElicitation(id, { value: 'Green', cancelled: false }),
    );
    expect((await send(provider, sessionId, '/script question select')).text).toContain('"green"');
    expect((await send(provider, sessionId, '/script withdrawn question')).text).toContain('Never mind');
    const withdrawn = callbacks.onElicitation.mock.lastCall![0] as string;
    expect(callbacks.onElicitationCancelled).toHaveBeenCalledWith(sessionId, withdrawn, undefined);
    expect(provider.resolveElicitation(withdrawn, { value: true, cancelled: false })).toBeNull();

    const asking = send(provider, sessionId, '/script question');
    await expect.poll(() => callbacks.onElicitation).toHaveBeenCalledTimes(3);
    const open = callbacks.onElicitation.mock.lastCall![0] as string;
    expect(provider.getPendingElicitations(sessionId)).toMatchObject([
      { requestId: open, params: { message: 'Which colour should the button be?' } },
    ]);
    await provider.closeSession(sessionId);
    expect((await asking).done).toEqual(['cancelled']);
    expect(callbacks.onElicitationCancelled).toHaveBeenLastCalledWith(sessionId, open, undefined);
    expect(provider.resolveElicitation(open, { cancelled: true })).toBeNull();
  });

  it('traces messages without their content and echoes output without credentials', async () => {
    vi.stubEnv('VEXEL_ACP_TRAFFIC', '1');
    setAcpLogDir(tempDir());
    const { provider } = start({
      signedIn: true,
      methods: {
        '_vexel/sso_credential': { result: { credential: 'top-secret', orgId: 'o', expiry: '2030-01-01T00:00:00Z' } },
      },
    });
    const { sessionId } = await provider.newSession(tempDir());
    await send(provider, sessionId, 'a private question');
    expect(await provider.getSsoCredential()).toMatchObject({ credential: 'top-secret' });
    flushAcpTrace();
    setAcpLogDir(undefined);

    const trace = readFileSync(path.join(tempDir(), 'logs/acp.jsonl'), 'utf8');
    const lines = trace
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line) as Record<string, unknown>);
    expect(lines.map(({ seq }) => seq)).toEqual(lines.map((_, i) => i + 1));
    expect(lines).toContainEqual(
      expect.objectContaining({
        dir: 'out',
        frameType: 'request',
        method: 'session/prompt',
        acpSessionId: sessionId,
        parts: [{ type: 'text', size: 18 }],
      }),
    );
    expect(lines).toContainEqual(expect.objectContaining({ dir: 'in', frameType: 'response', stopReason: 'end_turn' }));
    const echo = vi.mocked(console.debug).mock.calls.flat().join('\n');
    expect(echo).toContain('"credential":"***"');
    expect(trace + echo).not.toContain('top-secret');
    expect(trace).not.toContain('private');
  });
});

describe('a failing agent', () => {
  it('keeps the text received so far, fails all waiting requests, and is replaced on the next start', async () => {
    const { provider, callbacks, records } = start({ methods: { '_vexel/steering': { never: true } } });
    const { sessionId } = await provider.newSession(tempDir());
    const steer = provider.steer(sessionId, 'hurry');
    const [seen] = await Promise.all([
      send(provider, sessionId, '/script die 3'),
      expect(steer).rejects.toThrow('The agent has stopped unexpectedly.'),
    ]);
    expect(seen).toMatchObject({ text: 'This sentence has a beginning, and then', done: [] });
    expect(seen.errors).toEqual([[expect.stringContaining('has stopped'), undefined]]);
    expect(callbacks.onConnectionLost).toHaveBeenCalledExactlyOnceWith([sessionId]);
    expect(callbacks.onReadiness).toHaveBeenLastCalledWith(false);
    await expect(send(provider, sessionId, 'hello')).rejects.toThrow('Connection not initialized');

    await provider.loadSession(sessionId, tempDir());
    expect((await send(provider, sessionId, '/script think')).done).toEqual(['end_turn']);
    expect(new Set(records().map(({ pid }) => pid)).size).toBe(2);
  });

  it.each([
    ['exits before it answers', { exitAtStart: 2 }, undefined, 'exit code: 2; signal: none'],
    ['does not exist', {}, '/nowhere/vexel', 'exit code: unknown; signal: none'],
  ])('reports the error to every caller if it %s', async (_, script, missing, reason) => {
    const { provider, callbacks } = start(script, missing);
    const opening = provider.newSession(tempDir());
    const [status] = await Promise.all([
      provider.getAuthStatus(),
      expect(opening).rejects.toThrow('Harness initialization failed'),
    ]);
    expect(status).toMatchObject({
      status: 'unknown',
      harnessStartupError: `Harness initialization failed; ${reason}`,
    });
    expect(provider.isRunning).toBe(false);
    if (missing)
      expect(callbacks.onCliStatus.mock.calls.map(([{ state }]) => state as string)).toEqual([
        'starting',
        'retrying',
        'retrying',
        'failed',
      ]);
  });

  it('is replaced if it has not answered within a minute, and ends with everything that it has started', async () => {
    const [script, helper, wrapper] = ['script.json', 'helper', 'wrapper'].map((name) => path.join(tempDir(), name));
    writeFileSync(script!, '{"methods":{"initialize":{"never":true}}}');
    writeFileSync(wrapper!, `#!/bin/sh\nsleep 600 & echo $! > ${helper}\nexec ${executable} "$@"`, { mode: 0o755 });
    const { provider, records } = start(script, wrapper);
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const opening = expect(provider.newSession(tempDir())).rejects.toThrow('Harness initialization failed');
    await expect.poll(() => records().at(-1)).toMatchObject({ method: 'initialize' });
    vi.advanceTimersByTime(INITIALIZE_TIMEOUT_MS);
    vi.useRealTimers();
    await opening;
    const pids = [Number(records()[0]!.pid), Number(readFileSync(helper!, 'utf8'))];
    await expect.poll(() => pids.some(isRunning)).toBe(false);

    writeFileSync(script!, '{}');
    await provider.newSession(tempDir());
  });

  it.each([
    ['the agent is stopped', (provider: AcpSessionProvider) => provider.dispose()],
    ['the session is closed', (provider: AcpSessionProvider, id: string) => provider.closeSession(id)],
  ])('ends a turn as cancelled if %s before the cancellation was answered', async (_, end) => {
    const { provider } = start({ methods: { 'session/prompt': { never: true } } });
    const { sessionId } = await provider.newSession(tempDir());
    const callbacks = { onToken: vi.fn(), onDone: vi.fn(), onError: vi.fn() };
    const turn = provider.sendMessage(sessionId, [{ type: 'text', text: 'Hi' }], callbacks);
    await provider.cancel(sessionId);
    await Promise.all([end(provider, sessionId), turn]);
    expect([callbacks.onDone.mock.calls, callbacks.onError.mock.calls]).toEqual([[['cancelled']], []]);
  });

  it.each([
    ['the application has ended the agent', 'dispose', 'The agent was restarted.'],
    ['the agent has ended by itself', 'handleConnectionLoss', 'The agent has stopped unexpectedly.'],
  ] as const)('tells waiting requests that %s', async (_, end, message) => {
    const { provider } = start({ methods: { '_vexel/steering': { never: true } } });
    const { sessionId } = await provider.newSession(tempDir());
    const steer = expect(provider.steer(sessionId, 'hurry')).rejects.toThrow(message);
    await Promise.all([provider[end](), steer]);
  });

  it('leaves no process running if it is stopped during startup or ignores SIGTERM', async () => {
    const starting = start({ startGate: gateIn(tempDir()).file });
    const opening = starting.provider.newSession(tempDir());
    await expect.poll(() => starting.records()).toHaveLength(1);
    await Promise.all([starting.provider.dispose(), expect(opening).rejects.toThrow('Harness initialization failed')]);
    expect(isRunning(Number(starting.records()[0]!.pid))).toBe(false);

    const { provider } = start({ ignoreSigterm: true });
    const { sessionId } = await provider.newSession(tempDir());
    const pid = provider.getProcessInfo().pid;
    const pending = send(provider, sessionId, '/script hang');
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    // The output may end before the process does. On exit, the application then waits for the process too.
    provider.handleConnectionLoss();
    const disposed = provider.dispose();
    vi.advanceTimersByTime(5000);
    vi.useRealTimers();
    expect(await disposed).toBe(true);
    expect(isRunning(Number(pid))).toBe(false);
    expect((await pending).errors).toHaveLength(1);
  });
});

describe('vendor requests', () => {
  it('return only validated responses', async () => {
    const script = path.join(tempDir(), 'script.json');
    const answer = (method: string, scripted: object) =>
      writeFileSync(script, JSON.stringify({ signedIn: true, methods: { [method]: scripted } }));
    answer('', {});
    const { provider } = start(script);
    expect(await provider.listResources()).toEqual({ supported: false, resources: [] });
    const { sessionId } = await provider.newSession(tempDir());

    answer('_vexel/sso_begin', {
      result: { requestId: 'r', authorizeUrl: 'file:///etc/passwd', expiresAt: '2030-01-01T00:00:00Z' },
    });
    await expect(provider.ssoBegin()).rejects.toThrow(
      '[acpSessionProvider] ssoBegin: invalid result from _vexel/sso_begin (',
    );
    answer('_vexel/sso_begin', { error: { code: -32603, message: 'busy', data: { code: 'SSO_IN_PROGRESS' } } });
    await expect(provider.ssoBegin()).rejects.toMatchObject({
      name: 'SsoError',
      code: 'SSO_IN_PROGRESS',
      message: 'busy',
    });
    answer('_vexel/list_resources', {
      result: { resources: [{ enabled: true }, { id: 'a', enabled: true, orgPolicy: 'MAYBE' }] },
    });
    expect(await provider.listResources()).toEqual({ supported: true, resources: [{ id: 'a', enabled: true }] });
    answer('_vexel/probe_mcp_server', { result: [] });
    await expect(provider.probeMcpServer({}, 'x', true)).rejects.toThrow(
      'probe_mcp_server returned an unexpected payload: []',
    );
    answer('_vexel/feedback', { result: { status: 'lost' } });
    await expect(provider.submitFeedback(sessionId, 'positive')).rejects.toThrow(
      /^\[acpSessionProvider\] submitFeedback: invalid result from _vexel\/feedback/,
    );
    answer('_vexel/auth_status', { result: 'yes' });
    expect(await provider.getAuthStatus()).toMatchObject({ status: 'unknown', ssoSupported: true });
  });

  it('fail immediately when a sign-in is cancelled, and refuse a second sign-in', async () => {
    const gate = gateIn(tempDir());
    const { provider, records } = start({ startGate: gate.file });
    const first = provider.authenticate();
    await expect(provider.authenticate()).rejects.toMatchObject({ code: 'AUTH_IN_PROGRESS' });
    provider.cancelAuthenticate();
    await expect(first).rejects.toMatchObject({ name: 'AbortError', code: 'AUTH_ABORTED' });
    gate.open();
    await provider.ensureInitialized();
    expect(provider.hasActiveWork()).toBe(false);
    expect(records().some(({ method }) => method === 'authenticate')).toBe(false);
  });
});
