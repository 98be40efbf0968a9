// Checks the conditions of a turn with the complete main process: its settings, its permissions, its commands and its
// agent.
import fs from 'node:fs';
import path from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { markAppQuitting } from '@/main/core/quitting';
import { OPTION_TIMEOUT_MS } from '@/main/sessionProvider/handler/sessionOptions';
import { ACP_AUTH_ERROR_CODE } from '@/shared/acp/protocol';
import { EXT_AGENT_ACTIVITY_NOTIFICATION } from '@/shared/acp/vendor';
import { getSystemPrompt } from '@/shared/prompts/scopePrompts';
import { AUTO_MODEL_REF, CHAT_DEFAULT_MODEL_ID } from '@/shared/constants/models';
import type { SendContext } from '@/shared/types/message';
import { getSessionModel, type Session } from '@/shared/types/session';
import { gateIn } from '@/test/doubles/harness/gate';
import type { Script } from '@/test/doubles/harness/script';
import type { Step } from '@/test/doubles/harness/steps';
import { replaceScript } from '@/test/doubles/serve';
import { readJsonLines } from '@/test/support/jsonLines';
import { type MainProcess, startMainProcess } from '@/test/support/mainProcess';
import { useTempDir } from '@/test/support/tempDir';

const dir = useTempDir();
let main: MainProcess;
let id: string;

const newChat = async () => (await main.ask('newSession', undefined, 'chat', { isWorktree: false })).sessionId;
const setScript = (script: Script) => replaceScript(path.join(dir(), 'script.json'), { delayMs: 0, ...script });

async function start(script: Script = {}): Promise<void> {
  main = await startMainProcess(dir());
  process.env.VEXEL_SCRIPT = path.join(dir(), 'script.json');
  setScript(script);
  id = await newChat();
}

afterEach(() => main.stop());

function send(prompt: string | Step[], context: Partial<SendContext> = {}, sessionId = id) {
  const text = typeof prompt === 'string' ? prompt : `/script ${JSON.stringify(prompt)}`;
  return main.ask(
    'send',
    { text },
    { permissionMode: 'yolo', modelId: '', cwd: '', scope: 'chat', ...context },
    sessionId,
  );
}

async function stored() {
  await main.root.sessionStore.whenWritten();
  return (await main.root.sessionStore.get(id))!;
}

const record = () => readJsonLines<{ pid: number; method?: string; params?: unknown }>(path.join(dir(), 'record'));
const received = (method: string) => record().filter((entry) => entry.method === method);
const eventsOf = (type: string) => main.events.filter((event) => event.type === type);

describe('a changed configuration', () => {
  function configure(text: string): void {
    const { configManager } = main.root;
    fs.writeFileSync(configManager.getConfigPath(), text);
    configManager.loadConfig();
  }
  const withKey = (key: string) => JSON.stringify({ vexel: { env: { KEY: key } } });
  const harnessesPrompted = () => new Set(received('session/prompt').map(({ pid }) => pid)).size;

  it('waits for the running turns, and then also applies to open chats', async () => {
    await start();
    const gate = gateIn(dir());
    const running = send([{ say: 'Working' }, { gate: gate.file }]);
    await main.next('streamToken');
    configure(withKey('new'));
    expect(await send('Meanwhile', {}, await newChat())).toBe('delivered');
    gate.open();
    await running;
    expect(eventsOf('agentDone').at(-1)).toMatchObject({ sessionId: id, stopReason: 'end_turn' });
    expect(harnessesPrompted()).toBe(1);
    await send([{ run: 'echo key=$KEY' }]);
    expect(await main.next('toolCallResult')).toMatchObject({ content: 'key=new\n' });
  });

  it.each([
    ['it has ended', () => main.root.acpHandler.endCompaction(id)],
    ['its session is closed', () => main.root.acpHandler.closeSession(id)],
  ])('waits for a compaction that the agent has begun by itself, until %s', async (_, end) => {
    await start();
    const params = { sessionId: '$SESSION', kind: 'compaction_start', reason: 'threshold' };
    await send([{ line: JSON.stringify({ jsonrpc: '2.0', method: EXT_AGENT_ACTIVITY_NOTIFICATION, params }) }]);
    configure(withKey('new'));
    await main.next('harnessRestartDeferred');
    await end();
    await main.next('harnessRestarted');
    expect(eventsOf('agentActivity').at(-1)).toMatchObject({ event: { kind: 'compaction_end' } });
  });

  it.each([
    ['a prompt that has not reached the agent yet', () => send('Two', { permissionMode: 'plan' }), 'delivered'],
    ['a change of mode', () => main.ask('setPermissionMode', 'plan', id), undefined],
  ])('waits for %s', async (_, begin, outcome) => {
    await start();
    await send('One');
    const gate = gateIn(dir());
    setScript({ methods: { 'session/set_config_option': { gate: gate.file } } });
    const begun = begin();
    await expect.poll(() => received('session/set_config_option')).toHaveLength(2);
    configure(withKey('new'));
    await main.root.acpHandler.followConfig();
    gate.open();
    expect(await begun).toBe(outcome);
    await send('Three');
    expect(harnessesPrompted()).toBe(2);
  });

  it('neither restarts the agent nor changes its settings while the file is invalid', async () => {
    await start();
    await main.ask('updateConfig', { vexel: { env: { KEY: 'old' } } });
    await send('One');
    configure('{ "vexel": ');
    await send('Two', {}, await newChat());
    expect(harnessesPrompted()).toBe(1);
    await main.root.acpHandler.restartGate.restart({ force: true });
    await send([{ run: 'echo key=$KEY' }]);
    expect(await main.next('toolCallResult')).toMatchObject({ content: 'key=old\n' });
  });
});

it('starts only the included agent in a packaged build', async () => {
  main = await startMainProcess(dir());
  const { host, configManager, acpHandler } = main.root;
  const executablePath = configManager.executablePath;
  await configManager.updateConfig({ vexel: { executablePath } });
  Object.assign(host.runtime, { isPackaged: true });
  configManager.loadConfig();
  await expect(acpHandler.ensureInitialized()).rejects.toThrow('not found');

  const own = path.join(dir(), 'vexel-harness', `${process.platform}-${process.arch}`, 'bin', 'vexel');
  fs.mkdirSync(path.dirname(own), { recursive: true });
  fs.writeFileSync(own, '', { mode: 0o700 });
  configManager.loadConfig();
  await configManager.updateConfig({ vexel: { executablePath } });
  expect(configManager.executablePath).toBe(own);
});

describe('a conversation that cannot be loaded', () => {
  async function startWithFailingLoad(code: number): Promise<void> {
    await start({ methods: { 'session/load': { error: { code, message: 'No' } } } });
    await main.root.sessionStore.updateSessionId(id, 'old');
  }

  it('is kept if only the sign-in is missing', async () => {
    await startWithFailingLoad(ACP_AUTH_ERROR_CODE);
    expect(await send('Hello')).toBe('refused');
    expect(eventsOf('authRequired')).toHaveLength(1);
    expect(await stored()).toMatchObject({ acpSessionId: 'old', messages: [] });
  });

  it('is reported as lost only when a prompt continues without it', async () => {
    await startWithFailingLoad(-32603);
    await main.root.sessionStore.update(id, { messages: [{ role: 'assistant', content: 'Hi', timestamp: 1 }] });
    await expect(main.ask('readModelThinking', id)).rejects.toThrow();
    expect(eventsOf('notify')).toEqual([]);
    await send('Hello');
    expect(eventsOf('notify')).toHaveLength(1);
  });
});

it('reports a failed start as an event too, not only in the reply', async () => {
  await start({ methods: { 'session/new': { error: { code: -32603, message: 'No room' } } } });
  await expect(send('Hello')).rejects.toThrow('No room');
  expect(eventsOf('error')).toMatchObject([{ sessionId: id, text: 'No room' }]);
});

describe('model and permission mode', () => {
  const refusal = { error: { code: -32602, message: 'Not today' } };

  it.each([
    ['an error', () => refusal],
    [
      'the previous values',
      () => ({ result: { configOptions: main.root.acpHandler.getSessionState(id)?.configOptions } }),
    ],
  ])('stay unchanged if the agent answers a change with %s', async (_, answer) => {
    await start();
    await send('One');
    const { modelId, availableModels } = main.root.acpHandler.getSessionState(id)!;
    setScript({ methods: { 'session/set_config_option': answer() } });

    await expect(main.ask('setPermissionMode', 'plan', id)).rejects.toThrow('permission mode');
    expect(eventsOf('permissionModeChanged').at(-1)).toMatchObject({ permissionMode: 'yolo' });
    const other = availableModels.find((model) => model.modelId !== modelId)!;
    await expect(main.ask('setModel', other.modelId, id)).rejects.toThrow('model');
    expect(eventsOf('modelChanged').at(-1)).toMatchObject({ modelId });
    expect([(await stored()).permissionMode, getSessionModel(await stored())]).toEqual(['yolo', modelId]);

    expect(await send('Two', { permissionMode: 'plan' })).toBe('refused');
    expect(await main.next('error')).toMatchObject({ text: expect.stringContaining('permission mode') });
    expect(received('session/prompt')).toHaveLength(1);
  });

  it('can still be refused after an answer that lists no options', async () => {
    await start({ methods: { 'session/set_config_option': { result: {} } } });
    await send('One');
    setScript({ methods: { 'session/set_config_option': refusal } });
    expect(await send('Two', { permissionMode: 'plan' })).toBe('refused');
  });

  it('are the ones that the user chose last, even if the agent is still being asked for the previous ones', async () => {
    await start();
    await send('One');
    const { modelId, availableModels } = main.root.acpHandler.getSessionState(id)!;
    const other = availableModels.find((model) => model.modelId !== modelId)!;
    const gate = gateIn(dir());
    setScript({ methods: { 'session/set_config_option': { gate: gate.file } } });
    const asked = received('session/set_config_option').length;
    const earlier = main.ask('setModel', other.modelId, id);
    await expect.poll(() => received('session/set_config_option')).toHaveLength(asked + 1);
    await main.ask('setModel', modelId!, id);
    gate.open();
    await earlier;
    expect(main.root.acpHandler.getSessionState(id)?.modelId).toBe(modelId);
    expect(received('session/set_config_option').at(-1)?.params).toMatchObject({ value: modelId });
  });

  it('are shown as chosen if the conversation is loaded while the choices are being stored', async () => {
    await start();
    const { sessionStore } = main.root;
    let write = () => {};
    const written = new Promise<null>((resolve) => (write = () => resolve(null)));
    for (const store of ['updatePermissionMode', 'addModelHistoryEntry'] as const)
      vi.spyOn(sessionStore, store).mockReturnValue(written);
    const chosen = [main.ask('setPermissionMode', 'plan', id), main.ask('setModel', 'other', id)];
    await main.ask('switchTab', id);
    expect(eventsOf('loadMessages').at(-1)).toMatchObject({ context: { permissionMode: 'plan', modelId: 'other' } });
    write();
    await Promise.all(chosen);
  });

  it('fail if the agent does not answer, and are set again for the next prompt', async () => {
    await start();
    await send('One', { permissionMode: 'plan' });
    setScript({ methods: { 'session/set_config_option': { never: true } } });
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
    try {
      const failed = expect(main.ask('setPermissionMode', 'yolo', id)).rejects.toThrow('did not respond');
      await expect.poll(() => received('session/set_config_option')).toHaveLength(2);
      vi.advanceTimersByTime(OPTION_TIMEOUT_MS);
      await failed;
    } finally {
      vi.useRealTimers();
    }
    expect((await stored()).permissionMode).toBe('plan');
    setScript({});
    await send('Two', { permissionMode: 'plan' });
    // The agent may still have been applying the new mode, so it was already asked to return to the old one.
    const values = received('session/set_config_option').map(({ params }) => (params as { value: string }).value);
    expect(values).toEqual(['plan', 'yolo', 'plan', 'plan']);
  });

  it.each([
    ['the model that the window shows', AUTO_MODEL_REF, AUTO_MODEL_REF],
    ['the built-in default', 'retired', CHAT_DEFAULT_MODEL_ID],
  ])('switch to %s if the agent no longer offers the model', async (_, shown, modelId) => {
    await start();
    await main.ask('setModel', 'retired', id);
    expect(await send('Hello', { modelId: shown })).toBe('delivered');
    expect(main.root.acpHandler.getSessionState(id)?.modelId).toBe(modelId);
    expect(eventsOf('modelChanged').at(-1)).toMatchObject({ modelId });
    await send('Again', { modelId });
    expect(eventsOf('notify')).toMatchObject([{ message: expect.stringContaining('"retired"') }]);
  });

  it('do not prevent a prompt to an agent that offers neither', async () => {
    await start({
      methods: {
        'session/new': { result: { sessionId: 'plain' } },
        'session/set_config_option': refusal,
        'session/prompt': { result: { stopReason: 'end_turn' } },
      },
    });
    expect(await send('Hello', { modelId: 'any' })).toBe('delivered');
  });

  it('are not shown as a tool call when the agent changes its own model', async () => {
    await start();
    await send([{ tool: { name: 'set_model', kind: 'other', input: { model: 'vexel-dev/auto' } } }, { say: 'Done' }]);
    expect((await stored()).messages.map(({ role }) => role)).toEqual(['user', 'assistant']);
  });
});

it("gives a conversation its mode's instructions and the application's tools, whatever opens it", async () => {
  await start();
  const { sessionId } = await main.ask('newSession', undefined, 'design', { isWorktree: false });
  const mcpServers = () => main.root.tavrinMcp.mcpServersFor({ id: sessionId, scope: 'design' } as Session);
  await expect.poll(mcpServers).toHaveLength(1);
  await send('Hello', { scope: 'design' }, sessionId);
  const folder = path.join(main.root.host.paths.artifactsDir(), sessionId);
  expect(fs.existsSync(folder)).toBe(true);
  const opened = expect.objectContaining({
    mcpServers: mcpServers(),
    _meta: { vexel: { appendSystemPrompt: getSystemPrompt('design', folder) } },
  });
  expect(received('session/new').map(({ params }) => params)).toContainEqual(opened);

  for (const begin of [() => main.ask('compactSession', sessionId), () => main.ask('command', 'help')]) {
    await main.root.acpHandler.restartGate.restart({ force: true });
    await begin();
  }
  expect(received('session/load').map(({ params }) => params)).toEqual([opened, opened]);
});

describe('permission requests', () => {
  const asking = (command: string, sessionId?: string): Step => ({
    request: 'session/request_permission',
    params: {
      ...(sessionId && { sessionId }),
      toolCall: { toolCallId: 't', kind: 'execute', rawInput: { command } },
      options: [{ optionId: `allow ${command}`, name: 'Allow', kind: 'allow_once' }],
    },
  });

  it('share an answer only if they are equal', async () => {
    await start();
    const sent = send([{ together: [asking('ls'), asking('rm'), asking('ls')] }]);
    await expect.poll(() => eventsOf('requestApproval')).toHaveLength(3);
    const waiting = () => main.root.messageSender.getPendingApprovalMessages(id);
    expect(waiting().map(({ args }) => args?.command)).toEqual(['ls', 'rm']);
    await main.ask('approveToolCall', 't', 'allow_once', waiting()[0]?.approvalId);
    await main.ask('approveToolCall', 't', 'reject_once', waiting()[0]?.approvalId);
    await sent;
    expect((await stored()).messages.at(-1)?.content?.match(/allow \w+|cancelled/g)).toEqual([
      'allow ls',
      'allow ls',
      'cancelled',
    ]);
  });

  it("of a subagent outlive the parent's turn and a reload, whichever chat is on the screen", async () => {
    await start();
    const gate = gateIn(dir());
    const child = { sessionUpdate: 'subagent_update', sessionId: 'child', state: { state: 'running' } };
    const late = [{ gate: gate.file }, asking('ls', 'child')];
    // The refusal prevents the text after the permission request from beginning an unprompted turn of the parent agent.
    await send([{ update: child }, { together: [late, { stop: 'refusal' }] }]);
    gate.open();
    const request = await main.next('requestApproval');
    await newChat();
    main.root.sessionSwitch.pageReplaced();
    await main.ask('requestTabState', 'chat');
    expect(eventsOf('requestApproval')).toEqual([request, request]);
    await main.ask('approveToolCall', 't', 'allow_once', request.approvalId);
    expect(await stored()).toMatchObject({ status: 'review', needsInput: false });
  });
});

it("shows a subagent's question after a reload, even if the parent's turn has ended, with the subagent's title", async () => {
  await start();
  const child = { sessionUpdate: 'subagent_update', sessionId: 'child', title: 'Scout', state: { state: 'running' } };
  const params = { sessionId: 'child', mode: 'form', message: 'Which?', requestedSchema: { type: 'object' } };
  await send([
    { update: child },
    { line: JSON.stringify({ jsonrpc: '2.0', id: 'q', method: 'elicitation/create', params }) },
  ]);
  await newChat();
  main.root.sessionSwitch.pageReplaced();
  await main.ask('requestTabState', 'chat');
  const [question] = eventsOf('elicitationRequest');
  expect(eventsOf('elicitationRequest')).toEqual([question, question]);
  expect(eventsOf('subagentUpdate').at(-1)).toHaveProperty('update', { sessionId: 'child', title: 'Scout' });
});

it('shows a running reply without a gap after a reload, even if it continues while the conversation is read', async () => {
  await start();
  const [middle, end] = [gateIn(dir()), gateIn(dir())];
  const read = { tool: { name: 'read', kind: 'read' } } as const;
  const sent = send([
    { say: 'One' },
    { gate: middle.file },
    read,
    { say: 'Two' },
    { gate: end.file },
    { say: ' three' },
  ]);
  await main.next('streamToken');
  const { sessionStore, sessionSwitch } = main.root;
  const get = sessionStore.get.bind(sessionStore);
  vi.spyOn(sessionStore, 'get')
    .mockImplementationOnce(get)
    // The agent's log has been read by now.
    .mockImplementationOnce(async (...session) => {
      middle.open();
      await main.next('streamToken', ({ token }) => token === 'Two');
      return get(...session);
    });
  sessionSwitch.pageReplaced();
  void main.ask('requestTabState', 'chat');
  const { messages, isComplete } = await main.next('loadMessages');
  expect([messages, isComplete]).toMatchObject([[{}, { content: 'One' }, { name: 'read' }, { content: 'Two' }], true]);
  const loaded = main.events.length;
  end.open();
  await sent;
  expect(main.events.slice(loaded).filter(({ type }) => type === 'streamToken')).toMatchObject([{ token: ' three' }]);
});

it('shows the whole reply if an unprompted turn ends while a new page is loading the conversation', async () => {
  await start({ delayMs: 100 });
  const gate = gateIn(dir());
  await send(`/script wake 0 ${gate.file}`);
  gate.open();
  await main.next('streamToken', ({ token }) => token.includes('Here'));
  const { messageSender, sessionStore, sessionSwitch } = main.root;
  const get = sessionStore.get.bind(sessionStore);
  vi.spyOn(sessionStore, 'get')
    .mockImplementationOnce(get)
    // The agent's log has been read by now.
    .mockImplementationOnce(async (...session) => {
      await expect.poll(() => messageSender.isStreaming(id)).toBe(false);
      return get(...session);
    });
  sessionSwitch.pageReplaced();
  void main.ask('requestTabState', 'chat');
  const content = 'Here I am again, without being asked.';
  await expect.poll(() => eventsOf('loadMessages').at(-1)).toHaveProperty('messages.2.content', content);
});

it('tells a page that has just loaded about a turn that ends before its conversation has been read', async () => {
  await start();
  const end = gateIn(dir());
  const sent = send([{ say: 'One' }, { gate: end.file }]);
  await main.next('streamToken');
  const { sessionStore, sessionSwitch } = main.root;
  const before = main.events.length;
  const get = sessionStore.get.bind(sessionStore);
  vi.spyOn(sessionStore, 'get').mockImplementationOnce(async (...session) => {
    end.open();
    await sent;
    return get(...session);
  });
  sessionSwitch.pageReplaced();
  void main.ask('requestTabState', 'chat');
  await main.next('loadMessages');
  const types = main.events.slice(before).map(({ type }) => type);
  expect(types.filter((type) => ['streamStart', 'agentDone', 'loadMessages'].includes(type))).toEqual([
    'streamStart',
    'agentDone',
    'loadMessages',
  ]);
});

it('reports after a reload which commands are still running in the background', async () => {
  await start();
  const gate = gateIn(dir());
  await send(`/script background ${gate.file}`);
  const { toolCallId } = await main.next('toolCall');
  main.root.sessionSwitch.pageReplaced();
  await main.ask('requestTabState', 'chat');
  expect(eventsOf('loadMessages').at(-1)).toMatchObject({ backgroundCallIds: [toolCallId] });
  gate.open();
  await main.next('toolCallUpdate', ({ status }) => status === 'completed');
  await main.ask('requestTabState', 'chat');
  expect(eventsOf('loadMessages').at(-1)).not.toHaveProperty('backgroundCallIds');
});

it("answers the agent's question when its turn is stopped, because the window removes it", async () => {
  await start();
  const params = { sessionId: '$SESSION', mode: 'form', message: 'Which?', requestedSchema: { type: 'object' } };
  const sent = send([
    { line: JSON.stringify({ jsonrpc: '2.0', id: 'q', method: 'elicitation/create', params }) },
    'hang',
  ]);
  await main.next('elicitationRequest');
  await main.ask('abort', id);
  await sent;
  expect(eventsOf('elicitationCancelled')).toHaveLength(1);
});

it.each([
  ['its turn is stopped', () => main.ask('abort', id)],
  ['its agent is restarted', () => main.root.acpHandler.restartGate.restart({ force: true })],
])("ends the agent's command when %s", async (name, end) => {
  await start();
  const command = 'echo begun; sleep 60';
  // Stopping a turn only ends a command for which the agent is waiting. A restart also ends the others.
  const steps = name.includes('turn') ? [{ terminal: command }] : [{ request: 'terminal/create', params: { command } }];
  const sent = send([...steps, 'hang']);
  await main.next('terminalOutput');
  await end();
  await sent;
  await expect.poll(() => eventsOf('terminalExit')).toMatchObject([{ signal: 'SIGTERM' }]);
  expect([eventsOf('agentDone'), eventsOf('error')]).toMatchObject([[{ aborted: true }], []]);
});

it('ends a turn whose session continues in a terminal, and keeps its text', async () => {
  await start();
  const sent = send([{ say: 'Half' }, 'hang']);
  await main.next('streamToken');
  await main.ask('cancelAcpSession', id);
  await main.ask('invalidateAcpSession', id);
  await sent;
  expect(main.root.acpHandler.getSessionState(id)).toBeNull();
  expect(received('session/close').at(-1)?.params).toEqual({ sessionId: (await stored()).acpSessionId });
  expect((await stored()).messages).toMatchObject([{ role: 'user' }, { content: 'Half' }]);
});

it('ends a turn as aborted while the application exits, begins no other, and keeps the prompts', async () => {
  await start();
  const gate = gateIn(dir());
  const sent = send([{ say: 'Done' }, { gate: gate.file }]);
  await main.next('streamToken');
  id = await newChat();
  const { sessionStore } = main.root;
  const { savePreservingVolatile: store } = sessionStore;
  vi.spyOn(sessionStore, 'savePreservingVolatile').mockImplementationOnce((...prompt) => {
    markAppQuitting();
    return store.apply(sessionStore, prompt);
  });
  expect(await send('Too late')).toBe('refused');
  expect((await stored()).messages).toEqual([]);
  gate.open();
  await sent;
  expect(await main.next('agentDone')).toMatchObject({ aborted: true });
  id = await newChat();
  const prompt = { id: 'p', composer: id, isSubmitted: true as const, text: 'Keep me', attachments: [] };
  main.tell('keepUnsent', prompt);
  await expect(send('Keep me')).rejects.toThrow('closing');
  expect(main.root.unsentPrompts.list()).toEqual([prompt]);
});
