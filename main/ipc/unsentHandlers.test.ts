// Where unsent text is after a restart or a reload, with the complete main process.
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { sweepBlobs } from '@/main/app/startupMaintenance';
import { EXT_STEERING_METHOD } from '@/shared/acp/vendor';
import { MAX_ATTACHMENT_CONTENT_CHARS } from '@/shared/types/attachment';
import type { QueuedMessage } from '@/shared/types/session';
import type { UnsentPrompt } from '@/shared/types/unsentPrompt';
import { gateIn } from '@/test/doubles/harness/gate';
import type { Script } from '@/test/doubles/harness/script';
import { type MainProcess, startMainProcess } from '@/test/support/mainProcess';
import { useTempDir } from '@/test/support/tempDir';

const dir = useTempDir();
let running: MainProcess | undefined;

async function start(script?: Script): Promise<MainProcess> {
  await stop();
  running = await startMainProcess(dir(), script);
  return running;
}

async function stop(): Promise<void> {
  await running?.stop();
  running = undefined;
}
afterEach(async () => {
  vi.restoreAllMocks();
  await stop();
});

const picture = { path: 'red.png', mimeType: 'image/png', blobId: 'red' };
const context = { permissionMode: 'default', modelId: 'm', cwd: '', scope: 'chat' } as const;
const prompt = (composer: string, changes: Partial<UnsentPrompt> = {}): UnsentPrompt => ({
  id: 'p',
  composer,
  text: 'Look',
  attachments: [picture],
  ...changes,
});
const queued = (id: string): QueuedMessage => ({
  id,
  prompt: 'Look',
  attachments: [],
  modelId: 'm',
  permissionMode: 'default',
  queuedAt: 1,
});
const newChat = async (main: MainProcess, draft?: string) =>
  (await main.ask('newSession', draft, 'chat', { isWorktree: false, promptId: 'p' })).sessionId;

it('returns typed text with its attachments and choices, until it is deleted', async () => {
  // Earlier versions allowed more inline text.
  const attachments = [picture, { path: 'old.txt', content: 'x'.repeat(MAX_ATTACHMENT_CONTENT_CHARS) }];
  const typed = prompt('new:code:shop', { attachments, choices: { branch: 'fix' } });
  let main = await start();
  main.tell('keepUnsent', { ...typed, text: 'Lo' });
  main.tell('keepUnsent', typed);
  main = await start();
  expect(await main.ask('readUnsent')).toEqual([typed]);
  main.tell('keepUnsent', prompt('new:code:shop', { text: '', attachments: [] }));
  main = await start();
  expect(await main.ask('readUnsent')).toEqual([]);
});

it('keeps no text of a deleted session, even if a prompt that was on its way returns to it', async () => {
  const main = await start();
  const id = await newChat(main);
  main.tell('keepUnsent', prompt(id));
  await main.ask('deleteSessionTab', id);
  expect(main.root.unsentPrompts.list()).toEqual([]);
  main.tell('keepUnsent', prompt(id));
  main.root.sessionSwitch.returnPrompt(prompt(id, { id: 'steer' }));
  expect(main.root.unsentPrompts.list()).toEqual([]);
});

it('keeps old attachments that only the draft of an earlier version contains', async () => {
  const main = await start();
  const { attachmentBlobStore: blobs, sessionStore } = main.root;
  const [attached, unused] = await Promise.all(
    ['attached', 'unused'].map((text) => blobs.put(Buffer.from(text), { mimeType: 'image/png' })),
  );
  await sessionStore.createSession({});
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 8 * 24 * 60 * 60 * 1000);
  const swept = sweepBlobs(main.root, Promise.resolve());
  main.tell('keepUnsent', prompt('new:chat:chat', { attachments: [{ path: 'red.png', blobId: attached }] }));
  await main.ask('readUnsent');
  // The page deletes its own copy now.
  expect(readFileSync(main.root.host.paths.unsentPromptsFile(), 'utf8')).toContain(attached);
  await swept;
  expect([await blobs.has(attached!), await blobs.has(unused!)]).toEqual([true, false]);
});

it('returns a first prompt to its composer if there is no session for it', async () => {
  let main = await start();
  main.tell('keepUnsent', prompt('new:chat:chat', { isSubmitted: true }));
  main = await start();
  expect(await main.ask('readUnsent')).toEqual([prompt('new:chat:chat')]);
  expect(await main.next('notify')).toMatchObject({ level: 'warn' });
});

it('shows a first prompt in its unfinished session, and moves it there if the page is reloaded', async () => {
  const main = await start();
  let goOn = () => {};
  const held = new Promise<string>((resolve) => (goOn = () => resolve(dir())));
  vi.spyOn(main.root.sessionCwdResolver, 'resolve').mockReturnValue(held.then((cwd) => ({ cwd, isWorktree: false })));
  main.tell('keepUnsent', prompt('new:chat:chat', { isSubmitted: true }));
  const created = newChat(main, 'Look');
  await expect.poll(() => main.root.sessionStore.listMeta()).toHaveLength(1);
  const { id } = main.root.sessionStore.listMeta()[0]!;
  await main.ask('openSession', id);
  expect(await main.next('showFirstPrompt')).toMatchObject({ promptId: 'p', sessionId: id });
  main.root.sessionSwitch.pageReplaced();
  expect(await main.ask('readUnsent')).toEqual([prompt(id)]);
  goOn();
  expect(await created).toBe(id);
});

it('opens the new chat of a first prompt if the application was killed before it had stored the tab', async () => {
  let main = await start();
  const { id } = await main.root.sessionStore.createSession({ scope: 'chat' });
  main.tell('keepUnsent', prompt('new:chat:chat', { isSubmitted: true, sessionId: id }));
  main = await start();
  expect(await main.ask('readUnsent')).toEqual([prompt(id)]);
  await main.ask('requestTabState', 'chat');
  expect(await main.next('tabState')).toMatchObject({ activeSessionId: id, tabs: [{ id }] });
});

it('keeps the attachments of a first prompt in the chat if its agent works in a terminal, which only receives the text', async () => {
  let main = await start();
  const { id } = await main.root.sessionStore.createSession({ scope: 'code', codeMode: 'cli', firstPrompt: 'Look' });
  main.tell('keepUnsent', prompt('new:code:shop', { isSubmitted: true, sessionId: id }));
  main = await start();
  expect(await main.ask('readUnsent')).toEqual([prompt(id, { text: '' })]);
});

it('returns a first prompt to its composer if its session could not be stored', async () => {
  const main = await start();
  main.tell('keepUnsent', prompt('new:chat:chat', { isSubmitted: true }));
  vi.spyOn(main.root.sessionStore, 'save').mockResolvedValueOnce(null);
  await expect(newChat(main, 'Look')).rejects.toThrow();
  expect(await main.ask('readUnsent')).toEqual([prompt('new:chat:chat')]);
});

it('returns a prompt whose agent was still starting before the text typed since, and says so there', async () => {
  let main = await start({ methods: { 'session/new': { never: true } } });
  const id = await newChat(main);
  main.tell('keepUnsent', prompt(id, { isSubmitted: true }));
  main.ask('send', { id: 'p', text: 'Look' }, context, id).catch(() => {});
  main.tell('keepUnsent', prompt(id, { id: 'next', text: 'And then', attachments: [] }));
  // The test's process continues after a stop, so the stopped application could otherwise start another agent.
  await expect.poll(() => readFileSync(path.join(dir(), 'record'), 'utf8')).toContain('session/new');
  main = await start();
  expect(await main.ask('readUnsent')).toEqual([prompt(id, { text: 'Look\nAnd then' })]);
  await main.ask('requestTabState', 'chat');
  expect(await main.next('loadMessages')).toMatchObject({
    messages: [],
    context: { turnError: { text: expect.stringContaining('did not reach the agent') } },
  });
});

it('does not return a prompt that its session already contains', async () => {
  let main = await start();
  const [sent, waiting] = [await newChat(main), await newChat(main)];
  const sending = prompt(sent, { isSubmitted: true, attachments: [] });
  main.tell('keepUnsent', sending);
  expect(await main.ask('send', { id: 'p', text: 'Look' }, context, sent)).toBe('delivered');
  expect(await main.ask('readUnsent')).toEqual([]);
  await main.ask('updateQueuedMessages', waiting, [queued('q')]);
  // The application ends before these are forgotten.
  main.tell('keepUnsent', sending);
  main.tell('keepUnsent', prompt(waiting, { id: 'q', isSubmitted: true }));
  main = await start();
  expect(await main.ask('readUnsent')).toEqual([]);
});

it('shows a prompt in the conversation while its agent starts, and returns it to the new page if that fails', async () => {
  const gate = gateIn(dir());
  const main = await start({
    methods: { 'session/new': { gate: gate.file, error: { code: -32000, message: 'Out of order' } } },
  });
  const id = await newChat(main);
  main.tell('keepUnsent', prompt(id, { isSubmitted: true, attachments: [] }));
  const sent = main.ask('send', { id: 'p', text: 'Look' }, context, id).catch(() => 'failed');
  main.root.sessionSwitch.pageReplaced();
  expect(await main.ask('readUnsent')).toEqual([]);
  await main.ask('requestTabState', 'chat');
  expect(await main.next('loadMessages')).toMatchObject({ messages: [{ type: 'user', content: 'Look' }] });
  gate.open();
  await sent;
  expect(await main.next('steerQueueDropped')).toMatchObject({ sessionId: id, steering: ['Look'] });
  await main.next('loadMessages', ({ messages }) => messages.length === 0);
  expect(await main.ask('readUnsent')).toEqual([prompt(id, { attachments: [] })]);
});

it.each([
  ['keeps a steer in the turn', {}, []],
  ['returns a steer', { error: { code: -32602, message: 'No' } }, ['Look']],
])('%s that its agent answers only after the page was reloaded', async (_, answer, returned) => {
  const [turn, steer] = [gateIn(dir()), gateIn(dir())];
  const main = await start({
    replies: { Wait: [{ say: 'Working' }, { gate: turn.file }] },
    methods: { [EXT_STEERING_METHOD]: { gate: steer.file, ...answer } },
  });
  const id = await newChat(main);
  const sent = main.ask('send', { text: 'Wait' }, context, id);
  await main.next('streamToken');
  main.tell('keepUnsent', prompt(id, { isSubmitted: true, attachments: [] }));
  const steered = main.ask('steer', id, 'Look', [], 'p').catch(() => 'refused');
  main.root.sessionSwitch.pageReplaced();
  expect(await main.ask('readUnsent')).toEqual([]);
  steer.open();
  await steered;
  turn.open();
  await sent;
  expect((await main.ask('readUnsent')).map(({ text }) => text)).toEqual(returned);
});

it('returns a steer to the next page if its agent ends while the page is being reloaded', async () => {
  const gate = gateIn(dir());
  const main = await start({ replies: { Wait: [{ say: 'Working' }, { gate: gate.file }] } });
  const id = await newChat(main);
  const sent = main.ask('send', { text: 'Wait' }, context, id);
  await main.next('streamToken');
  expect(await main.ask('steer', id, 'Look', [])).toEqual({ status: 'injected' });
  const { acpHandler, sessionSwitch } = main.root;
  const from = main.events.length;
  sessionSwitch.pageReplaced();
  await acpHandler.closeSession(id, acpHandler.getSessionState(id)!.acpSessionId);
  gate.open();
  await sent;
  expect(await main.ask('readUnsent')).toEqual([prompt(id, { id: expect.any(String), attachments: [] })]);
  // The page may have read the drafts before that. It only applies events of sessions that it knows.
  const events = main.events.slice(from);
  expect(events[0]).toMatchObject({ type: 'sessionMetasChanged', sessions: [{ id }] });
  const returned = events.filter(({ type }) => type === 'steerQueueDropped');
  expect(returned).toMatchObject([{ sessionId: id, steering: ['Look'] }]);
});

it('keeps a queued prompt that leaves the queue while that is still being stored', async () => {
  let main = await start();
  const id = await newChat(main);
  main.tell('keepUnsent', prompt(id, { isSubmitted: true }));
  await Promise.all([main.ask('updateQueuedMessages', id, [queued('p')]), main.ask('updateQueuedMessages', id, [])]);
  main = await start();
  expect(await main.ask('readUnsent')).toEqual([prompt(id)]);
});
