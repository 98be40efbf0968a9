// Follows conversations through the complete main process, with the scripted agent as a child process.
import fs from 'node:fs';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import type { Session } from '@/shared/types/session';
import type { TranscriptItem } from '@/shared/types/transcript';
import { gateIn } from '@/test/doubles/harness/gate';
import { readJsonLines } from '@/test/support/jsonLines';
import { type MainProcess, startMainProcess } from '@/test/support/mainProcess';
import { useTempDir } from '@/test/support/tempDir';

const dir = useTempDir();
let running: MainProcess | undefined;

async function start(script?: Parameters<typeof startMainProcess>[1]): Promise<MainProcess> {
  running = await startMainProcess(dir(), script);
  return running;
}

async function stop(): Promise<void> {
  await running?.stop();
  running = undefined;
}

afterEach(stop);

const context = { permissionMode: 'default', modelId: '', cwd: '', scope: 'chat' } as const;
const newChat = async (main: MainProcess) =>
  (await main.ask('newSession', undefined, 'chat', { isWorktree: false })).sessionId;
const stored = (id: string): Session =>
  JSON.parse(fs.readFileSync(path.join(dir(), 'data', 'sessions', `${id}.json`), 'utf8')) as Session;
const record = () => path.join(dir(), 'record');
const received = (method: string) =>
  readJsonLines<{ method?: string }>(record()).filter((request) => request.method === method);

it('keeps a conversation, its tab and its status after a restart', async () => {
  let main = await start();
  const id = await newChat(main);
  expect(await main.ask('send', { text: 'Hello there' }, context, id)).toBe('delivered');
  expect(stored(id)).toMatchObject({ status: 'review', needsInput: true, cwd: dir() });
  const { length } = stored(id).messages;
  await main.ask('renameSession', id, 'Greetings');
  await stop();

  main = await start();
  await main.ask('requestTabState', 'chat');
  const loaded = await main.next('loadMessages');
  expect(loaded.messages[0]).toMatchObject({ type: 'user', content: 'Hello there' });
  expect(loaded.messages.at(-1)).toMatchObject({ type: 'assistant', content: expect.stringContaining('Hello there') });
  expect(await main.next('tabState')).toMatchObject({
    activeSessionId: id,
    tabs: [{ id, title: 'Greetings', projectId: '' }],
  });
  expect(await main.ask('send', { text: 'And again' }, context, id)).toBe('delivered');
  expect(stored(id).messages).toHaveLength(2 * length);
  expect(main.events.filter(({ type }) => type === 'notify')).toEqual([]);
});

it('treats a turn as stopped if the application was killed during it', async () => {
  const { root, ...main } = await start();
  const { sessionId } = await main.ask('newSession', undefined, 'chat', { isWorktree: false });
  await root.sessionStore.updateStatus(sessionId, { status: 'in-progress' });
  await stop();
  await start();
  expect(stored(sessionId)).toMatchObject({ status: 'review', needsInput: false });
});

it('keeps the title that the user gives a conversation before it starts, or while it does', async () => {
  const gate = gateIn(dir());
  const main = await start({ methods: { 'session/new': { gate: gate.file } } });
  const early = await newChat(main);
  await main.ask('renameSession', early, 'Early');
  const sentEarly = main.ask('send', { text: 'Hello there' }, context, early);
  const id = await newChat(main);
  const sent = main.ask('send', { text: 'Hello there' }, context, id);
  await expect.poll(() => received('session/new')).toHaveLength(2);
  await main.ask('renameSession', id, 'Greetings');
  gate.open();
  expect(await sent).toBe('delivered');
  expect(stored(id).title).toBe('Greetings');
  expect(await sentEarly).toBe('delivered');
  expect(stored(early).title).toBe('Early');
});

it('shows a pending permission request again after a reload, and completes the conversation when the turn ends', async () => {
  const main = await start();
  const id = await newChat(main);
  const sent = main.ask('send', { text: '/script permission' }, context, id);
  const request = await main.next('requestApproval');
  expect(main.events.findLast(({ type }) => type === 'tabState')).toMatchObject({ streamingSessionIds: [id] });

  main.root.sessionSwitch.pageReplaced();
  const from = main.events.length;
  await main.ask('requestTabState', 'chat');
  const shown = main.events.slice(from);
  const types = shown.map(({ type }) => type);
  expect(types.indexOf('requestApproval')).toBeGreaterThan(types.indexOf('loadMessages'));
  expect(shown.findLast(({ type }) => type === 'requestApproval')).toEqual({ ...request });
  expect(shown.findLast(({ type }) => type === 'tabState')).toMatchObject({ streamingSessionIds: [id] });

  await main.ask('approveToolCall', request.toolCallId, 'allow_once', request.approvalId);
  expect(await sent).toBe('delivered');
  const isReply = (item: TranscriptItem) => item.type === 'assistant' && item.content.includes('This folder contains');
  await main.next('loadMessages', ({ messages }) => messages.some(isReply));
});

it('opens a closed chat again when its agent asks for something, and lets the user close it once more', async () => {
  const gate = gateIn(dir());
  const tool = { name: 'bash', kind: 'execute', input: { command: 'ls' }, ask: 'always' };
  const main = await start();
  const id = await newChat(main);
  const sent = main.ask('send', { text: `/script ${JSON.stringify([{ gate: gate.file }, { tool }])}` }, context, id);
  const open = () => main.events.findLast((event) => event.type === 'tabState' && event.scope === 'chat');
  await main.ask('closeTab', id);
  await expect.poll(open).toMatchObject({ tabs: [], streamingSessionIds: [id] });
  gate.open();
  const request = await main.next('requestApproval');
  await expect.poll(open).toMatchObject({ tabs: [{ id, needsInput: true }], activeSessionId: null });
  await main.ask('closeTab', id);
  await expect.poll(open).toMatchObject({ tabs: [], streamingSessionIds: [id] });
  await main.ask('approveToolCall', request.toolCallId, 'allow_once', request.approvalId);
  await sent;
});

it('reports after a reload which subagent a running call has started', async () => {
  const gate = gateIn(dir());
  const main = await start({ prompts: [[{ subagent: 'Look', steps: [{ gate: gate.file }] }]] });
  const id = await newChat(main);
  const sent = main.ask('send', { text: 'Work' }, context, id);
  await main.next('subagentNotification');
  const subagentSessionId = expect.any(String);
  await expect
    .poll(() => main.events.findLast(({ type }) => type === 'toolCallUpdate'))
    .toMatchObject({ subagentSessionId });
  main.root.sessionSwitch.pageReplaced();
  await main.ask('requestTabState', 'chat');
  expect(main.events.findLast(({ type }) => type === 'toolCall')).toMatchObject({ subagentSessionId });
  gate.open();
  await sent;
});

it('shows the beginning of a reply if the conversation is opened during its turn', async () => {
  const gate = gateIn(dir());
  const main = await start({ prompts: [[{ say: '0 1 ' }, { gate: gate.file }, { say: '2 3 ' }]] });
  const id = await newChat(main);
  const sent = main.ask('send', { text: 'Count' }, context, id);
  await main.next('streamToken');
  await main.ask('requestTabState', 'chat');
  expect((await main.next('loadMessages')).messages).toMatchObject([{ content: 'Count' }, { content: '0 1 ' }]);
  gate.open();
  await sent;
});

it('deletes a session whose first prompt is being sent, and the prompt never arrives', async () => {
  const gate = gateIn(dir());
  const main = await start({ startGate: gate.file });
  const id = await newChat(main);
  const sent = main.ask('send', { text: 'Too late' }, context, id);
  await expect.poll(() => fs.existsSync(record())).toBe(true);
  await main.ask('deleteSession', '', id);
  expect(await sent).toBe('aborted');
  gate.open();
  await main.root.acpHandler.ensureInitialized();
  expect(fs.readFileSync(record(), 'utf8')).not.toContain('Too late');
  expect(main.root.sessionStore.listMeta()).toEqual([]);
});

it('continues with a new agent after a crash, and warns if that one cannot load the conversation', async () => {
  const main = await start({ methods: { 'session/load': { error: { code: -32603, message: 'no such log' } } } });
  const id = await newChat(main);
  expect(await main.ask('send', { text: '/script say Half a; die' }, context, id)).toBe('delivered');
  expect(await main.next('error')).toMatchObject({ sessionId: id });
  expect(await main.ask('send', { text: 'Still there?' }, context, id)).toBe('delivered');
  expect(await main.next('notify')).toMatchObject({ level: 'warn' });
});

it('begins as usual if the user signs in only after the first prompt', async () => {
  const main = await start({ signedIn: false });
  const id = await newChat(main);
  expect(await main.ask('send', { text: 'Hello there' }, context, id)).toBe('refused');
  await main.ask('authenticate');
  expect(await main.ask('send', { text: 'Hello there' }, context, id)).toBe('delivered');
  expect(main.root.sessionStore.findMetaSync(id)?.title).toBe('Hello there');
  expect(main.events.filter(({ type }) => type === 'notify')).toEqual([]);
});

it('keeps the order of requests that arrive together', async () => {
  const main = await start();
  const id = await newChat(main);
  const queued = {
    id: 'q',
    prompt: 'Later',
    attachments: [],
    modelId: 'm',
    permissionMode: context.permissionMode,
    queuedAt: 1,
  };
  await Promise.all([main.ask('updateQueuedMessages', id, [queued]), main.ask('updateQueuedMessages', id, [])]);
  expect.soft(stored(id).queuedMessages).toEqual([]);
  const [outcome] = await Promise.all([main.ask('send', { text: 'Not this' }, context, id), main.ask('abort', id)]);
  expect(outcome).toBe('aborted');
});

it('keeps the conversation that a prompt begins, even if another operation waits for the lost one', async () => {
  const gate = gateIn(dir());
  const main = await start({
    methods: { 'session/load': { gate: gate.file, error: { code: -32603, message: 'no such log' } } },
  });
  const id = await newChat(main);
  await main.root.sessionStore.updateSessionId(id, 'lost');
  const binding = vi.spyOn(main.root.acpHandler, 'ensureSession');
  const sent = main.ask('send', { text: 'Still there?' }, context, id);
  const read = main.ask('readModelThinking', id);
  await expect.poll(() => binding).toHaveBeenCalledTimes(2);
  gate.open();
  await expect(read).rejects.toThrow('no active ACP session');
  expect(await sent).toBe('delivered');
  expect(main.root.acpHandler.getSessionState(id)?.acpSessionId).toBe(stored(id).acpSessionId);
});

it.each([
  ['continues a stored conversation', 'session/load'],
  ['begins only one conversation', 'session/new'],
])('%s if the session is closed and used again while it starts', async (_, method) => {
  const gate = gateIn(dir());
  const main = await start({ methods: { [method]: { gate: gate.file } } });
  const { acpHandler } = main.root;
  const id = await newChat(main);
  if (method === 'session/load') {
    await main.ask('send', { text: 'Hello there' }, context, id);
    await acpHandler.restartGate.restart({ force: true });
  }
  const { acpSessionId = expect.any(String) } = stored(id);
  const stopped = main.ask('send', { text: 'Not this' }, context, id);
  await expect.poll(() => received(method)).toHaveLength(1);
  // The user switches to the agent's terminal interface and back.
  await main.ask('cancelAcpSession', id);
  await main.ask('invalidateAcpSession', id);
  expect(await stopped).toBe('aborted');
  const sent = main.ask('send', { text: 'But this' }, context, id);
  await expect.poll(() => acpHandler.restartGate.busyBreakdown()).toContain('inFlightSessions=1');
  gate.open();
  expect(await sent).toBe('delivered');
  expect(stored(id).acpSessionId).toEqual(acpSessionId);
  expect(acpHandler.getSessionState(id)?.acpSessionId).toBe(stored(id).acpSessionId);
});

it('stores half a reply and an unanswered prompt when the user quits', async () => {
  const main = await start({ delayMs: 5 });
  const [streaming, waiting] = [await newChat(main), await newChat(main)];
  void main.ask('send', { text: '/script long 60000 60' }, context, streaming);
  await main.next('streamToken');
  void main.ask('send', { text: '/script hang' }, context, waiting);
  await expect.poll(() => received('session/prompt')).toHaveLength(2);
  await stop();
  expect(stored(streaming).messages).toMatchObject([
    { role: 'user' },
    { role: 'assistant', content: expect.stringMatching(/\w/) },
  ]);
  expect(stored(waiting).messages).toMatchObject([{ role: 'user', content: '/script hang' }]);
});
