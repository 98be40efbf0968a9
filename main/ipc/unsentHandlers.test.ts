// Where unsent text is after a restart or a reload, with the complete main process.
import { afterEach, expect, it } from 'vitest';
import type { UnsentPrompt } from '@/shared/types/unsentPrompt';
import { type MainProcess, startMainProcess } from '@/test/support/mainProcess';
import { useTempDir } from '@/test/support/tempDir';

const dir = useTempDir();
let running: MainProcess | undefined;

async function start(): Promise<MainProcess> {
  await stop();
  running = await startMainProcess(dir());
  return running;
}

async function stop(): Promise<void> {
  await running?.stop();
  running = undefined;
}
afterEach(stop);

const picture = { path: 'red.png', mimeType: 'image/png', blobId: 'red' };
const context = { permissionMode: 'default', modelId: 'm', cwd: '', scope: 'chat' } as const;
const prompt = (composer: string, changes: Partial<UnsentPrompt> = {}): UnsentPrompt => ({
  id: 'p',
  composer,
  text: 'Look',
  attachments: [picture],
  ...changes,
});
const newChat = async (main: MainProcess, draft?: string) =>
  (await main.ask('newSession', draft, 'chat', { isWorktree: false })).sessionId;

it('returns typed text with its attachments and choices, until it is deleted', async () => {
  const typed = prompt('new:code:shop', { choices: { branch: 'fix' } });
  let main = await start();
  main.tell('keepUnsent', { ...typed, text: 'Lo' });
  main.tell('keepUnsent', typed);
  main = await start();
  expect(await main.ask('readUnsent')).toEqual([typed]);
  main.tell('keepUnsent', prompt('new:code:shop', { text: '', attachments: [] }));
  main = await start();
  expect(await main.ask('readUnsent')).toEqual([]);
});

it('returns a first prompt to its composer if there is no session for it', async () => {
  let main = await start();
  main.tell('keepUnsent', prompt('new:chat:chat', { state: 'submitted' }));
  main = await start();
  expect(await main.ask('readUnsent')).toEqual([prompt('new:chat:chat')]);
  expect(await main.next('notify')).toMatchObject({ level: 'warn' });
});

it('moves a first prompt to its session if it was not sent there', async () => {
  let main = await start();
  main.tell('keepUnsent', prompt('new:chat:chat', { state: 'submitted' }));
  const id = await newChat(main, 'Look');
  main = await start();
  expect(await main.ask('readUnsent')).toEqual([prompt(id)]);
});

it.each(['sending', 'submitted'] as const)('returns a %s prompt before the text typed since', async (state) => {
  let main = await start();
  const id = await newChat(main);
  main.tell('keepUnsent', prompt(id, { state }));
  main.tell('keepUnsent', prompt(id, { id: 'next', text: 'And then', attachments: [] }));
  main = await start();
  expect(await main.ask('readUnsent')).toEqual([prompt(id, { text: 'Look\nAnd then' })]);
});

it('does not return a prompt that its session already contains', async () => {
  let main = await start();
  const [sent, waiting] = [await newChat(main), await newChat(main)];
  const sending = prompt(sent, { state: 'sending', attachments: [] });
  main.tell('keepUnsent', sending);
  expect(await main.ask('send', { text: 'Look' }, context, sent)).toBe('delivered');
  expect(await main.ask('readUnsent')).toEqual([]);
  const settings = { modelId: 'm', permissionMode: 'default' } as const;
  await main.ask('updateQueuedMessages', waiting, [
    { id: 'q', prompt: 'Later', attachments: [], queuedAt: 1, ...settings },
  ]);
  // The application ends before these are forgotten.
  main.tell('keepUnsent', sending);
  main.tell('keepUnsent', prompt(waiting, { id: 'q', state: 'submitted' }));
  main = await start();
  expect(await main.ask('readUnsent')).toEqual([]);
});
