// The format of stored records, their images, and the removal of images that no record needs.
import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { AttachmentBlobStore } from '@/main/core/attachmentBlobStore';
import { useTempDir } from '@/test/support/tempDir';
import { oldSessions } from '../testing/oldSessions';

const dir = useTempDir();
let sessions: ReturnType<typeof oldSessions>;
let blobs: AttachmentBlobStore;

beforeEach(() => {
  sessions = oldSessions(dir());
  blobs = new AttachmentBlobStore(path.join(dir(), 'attachments'));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

const base64 = (text: string) => Buffer.from(text).toString('base64');
const environment = { kind: 'local' };
const unsent = { keep: vi.fn(), whenWritten: vi.fn(async () => {}) };

it('migrates records to the current format once, and leaves current ones unchanged', async () => {
  sessions.put({ messages: [], conversationId: 'old', sessionId: 'acp', mode: 'chat' }, 'old.json');
  sessions.put({ id: 'both', conversationId: 'kept', environment: { kind: 'remote', workspaceId: 'w' }, messages: [] });
  sessions.put({ id: 'current', environment, messages: [] });
  fs.writeFileSync(sessions.place('broken.json'), '{');
  const { 'both.json': both, 'current.json': current } = sessions.files();

  expect(Object.fromEntries(await sessions.store.runSessionFileMigrations(unsent))).toEqual({
    'messages-last-v1': 1,
    'field-names-v1': 1,
    'environment-v1': 1,
    'unsent-prompts-v1': 0,
  });
  expect(Object.entries(sessions.read('old.json'))).toEqual([
    ['id', 'old'],
    ['acpSessionId', 'acp'],
    ['scope', 'chat'],
    ['environment', environment],
    ['messages', []],
  ]);
  expect(sessions.files()).toMatchObject({ 'both.json': both, 'current.json': current });
  expect((await sessions.store.runSessionFileMigrations(unsent)).size).toBe(0);
});

it('takes the prompts out of the records that no agent has received', async () => {
  const attachments = [{ path: 'red.png', blobId: 'red' }];
  const [sent, interrupted] = [
    { role: 'user', content: 'One' },
    { role: 'user', content: 'Two', attachments },
  ];
  const put = (id: string, fields: Record<string, unknown>) =>
    sessions.put({ id, environment, scope: 'code', codeMode: 'chat', firstPrompt: 'One', messages: [], ...fields });
  put('interrupted', { isLastPromptUnsent: true, messages: [sent, interrupted] });
  put('answered', { isLastPromptUnsent: false, messages: [sent] });
  put('unused', {});
  put('terminal', { codeMode: 'cli' });
  const stillStored: unknown[] = [];
  unsent.whenWritten.mockImplementationOnce(async () => {
    stillStored.push(...(sessions.read('interrupted.json').messages as unknown[]));
  });
  await sessions.store.runSessionFileMigrations(unsent);
  expect(stillStored).toEqual([sent, interrupted]);
  expect(unsent.keep.mock.calls.flat()).toEqual([
    { id: 'interrupted', composer: 'interrupted', isSubmitted: true, text: 'Two', attachments },
    { id: 'unused', composer: 'unused', text: 'One', attachments: [] },
  ]);
  expect(sessions.read('interrupted.json').messages).toEqual([sent]);
});

it('retries a record that could not be written at the next startup', async () => {
  sessions.put({ id: 'a', messages: [] });
  const full = vi.spyOn(fs.promises, 'writeFile').mockRejectedValue(new Error('no space left on device'));
  await expect(sessions.store.runSessionFileMigrations(unsent)).rejects.toThrow('no space');
  full.mockRestore();
  await sessions.store.runSessionFileMigrations(unsent);
  expect(sessions.read('a.json')).toEqual({ id: 'a', environment, messages: [] });
});

describe('images inside the records', () => {
  it('move to the attachment store, including those of queued prompts', async () => {
    const text = { path: 'notes.txt', content: 'data' };
    const attachments = [
      { path: 'photo.JPG', data: base64('photo') },
      { path: 'page', mimeType: 'text/html', data: base64('page') },
      { path: 'empty.png', data: '====' },
      text,
    ];
    sessions.put({ id: 'a', messages: [{ role: 'user', content: 'Look', attachments }, 'strange'] });
    sessions.put({ id: 'b', messages: [{ role: 'user' }], queuedMessages: [{ prompt: 'Next', attachments }] });
    sessions.put({ id: 'c', messages: [{ role: 'user', attachments: [text] }] });
    const { 'c.json': unchanged } = sessions.files();
    expect(await sessions.store.migrateAttachmentRefs(blobs)).toBe(2);

    const moved = [
      { path: 'photo.JPG', mimeType: 'image/jpeg', blobId: expect.any(String) },
      { path: 'page', mimeType: 'image/png', blobId: expect.any(String) },
      { path: 'empty.png' },
      text,
    ];
    const a = sessions.read('a.json').messages as { attachments: { blobId: string }[] }[];
    expect(a).toEqual([{ role: 'user', content: 'Look', attachments: moved }, 'strange']);
    expect(await blobs.readBase64(a[0]!.attachments[0]!.blobId)).toEqual({
      base64: base64('photo'),
      mimeType: 'image/jpeg',
    });
    expect(sessions.read('b.json').queuedMessages).toEqual([{ prompt: 'Next', attachments: moved }]);
    expect(sessions.files()['c.json']).toBe(unchanged);
  });

  it('are still migrated if another file fails, which follows once it can be read', async () => {
    const record = (id: string) => ({ id, messages: [{ attachments: [{ path: 'x.png', data: base64(id) }] }] });
    fs.writeFileSync(sessions.place('broken.json'), '{');
    sessions.put(record('a'));
    expect(await sessions.store.migrateAttachmentRefs(blobs)).toBe(1);
    const { ino } = fs.statSync(sessions.place('.failed-attachment-refs-v1'));
    expect(await sessions.store.migrateAttachmentRefs(blobs)).toBe(0);
    expect(fs.statSync(sessions.place('.failed-attachment-refs-v1')).ino).toBe(ino);
    sessions.put(record('broken'));
    expect(await sessions.store.migrateAttachmentRefs(blobs)).toBe(1);
    expect(sessions.read('.migrated-attachment-refs-v1')).toMatchObject({ migration: 'attachment-refs-v1' });
    expect(await blobs.listBlobIds()).toHaveLength(2);
  });
});

describe('stored attachments that no session needs', () => {
  const DAY = 24 * 60 * 60 * 1000;
  const store = (text: string) => blobs.put(Buffer.from(text), { mimeType: 'image/png' });
  const sweep = (days: number, start = Promise.resolve<unknown>(undefined)) =>
    sessions.store.sweepOrphanedBlobs(blobs, start, () => '', Date.now() + days * DAY);

  it('are removed after a week', async () => {
    const [used, unused, ageless] = [await store('used'), await store('unused'), await store('ageless')];
    fs.rmSync(blobs.metaPath(ageless));
    sessions.put({ id: 'a', messages: [{ content: `It is in attachments/${used}.` }] });
    expect(await sweep(6)).toBe(0);
    expect(await sweep(8)).toBe(1);
    expect((await blobs.listBlobIds()).sort()).toEqual([used, ageless].sort());
    expect(await blobs.has(unused)).toBe(false);
  });

  it.each<[string, () => unknown]>([
    ['there are no sessions', () => fs.rmSync(sessions.place('any.json'))],
    ['a session cannot be read', () => fs.mkdirSync(sessions.place('folder.json'))],
    ['a session is written during the sweep', () => sessions.store.createSession({})],
    ['an attachment is stored during the sweep', () => store('new')],
  ])('are kept if %s', async (_name, change) => {
    sessions.put({ id: 'any' });
    const unused = await store('unused');
    expect(await sweep(8, Promise.resolve().then(change))).toBe(0);
    expect(await blobs.has(unused)).toBe(true);
  });
});
