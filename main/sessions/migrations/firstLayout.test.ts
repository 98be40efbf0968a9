import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { oldSessions, type Stored } from '../testing/oldSessions';

const dir = useTempDir();
let sessions: ReturnType<typeof oldSessions>;

beforeEach(() => {
  sessions = oldSessions(dir(), [{ id: 'home', isDefault: true }, { id: 'shop' }]);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

const migrate = () => sessions.store.migrate(path.join(dir(), 'conversations'), path.join(dir(), 'tasks'));

function putOld(name: string, content: unknown): void {
  const file = path.join(dir(), name);
  fs.mkdirSync(path.dirname(file), { recursive: true });
  fs.writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
}

/** What is left of the old folders, by the folder's name without the date. */
const kept = () =>
  Object.fromEntries(
    fs
      .readdirSync(dir())
      .filter((name) => /^(conversations|tasks)/.test(name))
      .map((name) => [name.replace(/-\d{4}-.*/, ''), fs.readdirSync(path.join(dir(), name)).sort()]),
  );

const messages = [
  { role: 'user', content: 'Hello' },
  { role: 'assistant', content: 'Good day' },
];

it('merges a conversation with its task, and creates a session from a task without one', async () => {
  const times = { createdAt: '2024-01-01T00:00:00.000Z', updatedAt: '2024-01-02T00:00:00.000Z' };
  putOld('conversations/talk.json', { conversationId: 'talk', sessionId: 'acp', title: 'Talk', ...times, messages });
  putOld('tasks/shop.json', [
    { conversationId: 'talk', projectId: 'shop', status: 'review', reviewReason: 'needs-input', reviewSince: 5 },
    { conversationId: 'alone', description: 'Later', ...times },
  ]);
  await migrate();
  expect(await sessions.store.get('talk')).toMatchObject({
    ...times,
    acpSessionId: 'acp',
    title: 'Talk',
    projectId: 'shop',
    status: 'review',
    needsInput: true,
    needsInputSince: 5,
    isWorktree: true,
    codeMode: 'cli',
    messages,
  });
  expect(await sessions.store.get('alone')).toMatchObject({
    ...times,
    title: 'alone',
    firstPrompt: 'Later',
    // Marks the session as prompted. Otherwise the agent's terminal would send the description as its first prompt.
    lastUserPromptAt: times.createdAt,
    messages: [],
  });
  expect(kept()).toEqual({});

  const before = sessions.files();
  putOld('conversations/late.json', { id: 'late', messages });
  await migrate();
  expect(sessions.files()).toEqual(before);
});

const WORKTREES: [task: Stored, conversation: Stored, expected: Stored][] = [
  [{ projectId: 'shop' }, {}, { scope: 'code', isWorktree: true, cwd: '/own' }],
  [{ projectId: 'home' }, {}, { scope: 'code', isWorktree: false, cwd: '/own' }],
  [{}, { projectId: 'shop', cwd: '' }, { projectId: 'shop', isWorktree: true, baseRef: 'HEAD' }],
  [{ worktreePath: '/tree', mode: 'design' }, {}, { scope: 'design', isWorktree: true, cwd: '/tree' }],
  [{ worktreePath: '/tree' }, { scope: 'chat', worktreePath: '/other' }, { isWorktree: false, cwd: '/own' }],
];
it.each(WORKTREES)('finds the folder of a task %j with a conversation %j', async (task, conversation, expected) => {
  putOld('conversations/a.json', { id: 'a', cwd: '/own', ...conversation });
  putOld('tasks/any.json', [{ conversationId: 'a', ...task }]);
  await migrate();
  expect(await sessions.store.get('a')).toMatchObject(expected);
});

it('leaves a folder unchanged until the next startup if it cannot be listed', async () => {
  putOld('conversations/one.json', { id: 'one', messages });
  const denied = Object.assign(new Error('permission denied'), { code: 'EACCES' });
  const spy = vi.spyOn(fs.promises, 'readdir').mockRejectedValue(denied);
  await expect(migrate()).rejects.toThrow('permission denied');
  spy.mockRestore();
  await migrate();
  expect(await sessions.store.get('one')).toMatchObject({ messages });
});

describe('keeps in the renamed folders', () => {
  it('every file that it could not import completely', async () => {
    putOld('conversations/good.json', { id: 'good', messages });
    putOld('conversations/broken.json', '{"id": "broken", "mess');
    putOld('conversations/outside.json', { id: '../projects', messages });
    putOld('conversations/proto.json', `{"id": "__proto__", "__proto__": {"id": "x"}}`);
    putOld('conversations/strange.json', { id: 'strange', messages: [...messages, { words: 'in another form' }] });
    putOld('conversations/wrong.json', { id: 'wrong', messages: 'a text' });
    putOld('conversations/long.json', { id: 'x'.repeat(300), messages });
    putOld('conversations/deep.json', `{"id": "deep", "messages": ${'['.repeat(20_000)}${']'.repeat(20_000)}}`);
    putOld('conversations/again.json', { id: 'good', messages: [] });
    putOld('conversations/images/one.png', 'never read');
    putOld('tasks/good.json', [{ conversationId: 'good' }]);
    putOld('tasks/half.json', [{ conversationId: 'task' }, { title: 'Nobody knows whose' }]);
    putOld('tasks/twice.json', [{ conversationId: 'two' }, { conversationId: 'two' }]);
    await migrate();
    expect(Object.keys(sessions.files()).sort()).toEqual(['good.json', 'strange.json', 'task.json', 'two.json']);
    expect(kept()).toEqual({
      'conversations.not-imported': expect.arrayContaining(['broken.json', 'images', 'outside.json', 'proto.json']),
      'tasks.not-imported': ['half.json', 'twice.json'],
    });
    expect(kept()['conversations.not-imported']).toHaveLength(9);
    expect(JSON.parse(fs.readFileSync(path.join(dir(), 'projects.json'), 'utf8'))).toHaveProperty('version');
  });

  it('the old conversation of a session that was continued after the import failed halfway', async () => {
    for (const id of ['one', 'two']) putOld(`conversations/${id}.json`, { id, messages });
    const { rename } = fs.promises;
    const full = Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
    const spy = vi.spyOn(fs.promises, 'rename').mockImplementationOnce(rename).mockRejectedValueOnce(full);
    await expect(migrate()).rejects.toThrow('no space');
    spy.mockRestore();
    const [imported] = Object.keys(sessions.files()) as [string];
    const grown = [...messages, { role: 'user', content: 'More' }];
    sessions.put({ ...sessions.read(imported), messages: grown }, imported);

    await migrate();
    expect(sessions.read(imported).messages).toEqual(grown);
    expect(Object.keys(sessions.files())).toHaveLength(2);
    expect(kept()).toEqual({ 'conversations.not-imported': [imported] });
  });
});
