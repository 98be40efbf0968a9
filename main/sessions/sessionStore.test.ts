import { fork, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { MULTI_MODEL_ID } from '@/shared/constants/models';
import type { QueuedMessage, Session } from '@/shared/types/session';
import type { ChatMessage } from '@/shared/types/transcript';
import { bundleProgram } from '@/test/support/bundleProgram';
import { ProjectStore } from './projectStore';
import { SessionStore } from './sessionStore';

let dir: string;
let projects: ProjectStore;
let store: SessionStore;

beforeEach(() => {
  dir = fs.mkdtempSync(path.join(os.tmpdir(), 'vexel-sessions-'));
  projects = new ProjectStore(path.join(dir, 'projects.json'));
  store = new SessionStore(path.join(dir, 'sessions'), projects);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  fs.rmSync(dir, { recursive: true, force: true });
});

const user = (content: string): ChatMessage => ({ role: 'user', content });
const reply = (content: string): ChatMessage => ({ role: 'assistant', content });
const texts = (session: Session | null) => session?.messages.map(({ content }) => content);
const onDisk = (id: string) =>
  JSON.parse(fs.readFileSync(store.filePath(id), 'utf8')) as Session & Record<string, unknown>;
const put = (name: string, record: object) => {
  fs.mkdirSync(path.join(dir, 'sessions'), { recursive: true });
  fs.writeFileSync(path.join(dir, 'sessions', `${name}.json`), JSON.stringify(record));
};

async function stored(fields: Partial<Session> = {}): Promise<Session> {
  const session = Object.assign(store.create({ scope: 'chat' }), { updatedAt: '2025-01-01T00:00:00.000Z' }, fields);
  return (await store.save(session))!;
}

describe('a new session', () => {
  it('is a listed draft until its first write, and then a file that ends with the conversation', async () => {
    const draft = store.create({ scope: 'chat', permissionMode: 'plan' });
    expect(await store.get(draft.id)).toBe(draft);
    expect(store.listMeta()).toMatchObject([{ id: draft.id, title: 'New conversation', permissionMode: 'plan' }]);
    expect(fs.existsSync(store.filePath(draft.id))).toBe(false);

    draft.messages.push(user('hello'));
    await store.save(draft);
    await store.updateUsage(draft.id, { used: 1, size: 2 });
    expect(Object.keys(onDisk(draft.id)).slice(-2)).toEqual(['usage', 'messages']);
    expect(texts(await store.get(draft.id))).toEqual(['hello']);
  });

  it('is removed if it cannot be written', async () => {
    fs.writeFileSync(path.join(dir, 'sessions'), 'a file where the folder should be');
    await expect(store.createSession({})).rejects.toThrow(/^createSession: failed to persist session /);
    expect(store.listMeta()).toEqual([]);
  });
});

describe('a running turn', () => {
  const queue: QueuedMessage[] = [
    { id: 'q', prompt: ' next ', attachments: [], modelId: 'p/m', permissionMode: 'plan', queuedAt: 1 },
  ];

  it('writes only its own fields, and keeps what the user has changed since', async () => {
    const scheduledRun = {
      taskId: 't',
      taskName: 'T',
      scheduledFor: 1,
      expiresAt: null,
      replied: false,
      outcome: 'succeeded' as const,
    };
    const { id } = await stored({ messages: [user('old'), reply('old')], scheduledRun });
    const snapshot: Session = {
      ...(await store.get(id))!,
      messages: [user('new')],
      lastUserPromptAt: '2025-02-02T00:00:00.000Z',
      scheduledRun: { ...scheduledRun, replied: true },
    };
    await Promise.all([
      store.rename(id, 'Renamed'),
      store.update(id, { pinned: true }),
      store.updateQueuedMessages(id, queue),
      store.updateStatus(id, { status: 'in-progress' }),
      store.updateSessionId(id, 'acp-1'),
    ]);

    const meanwhile = {
      title: 'Renamed',
      pinned: true,
      queuedMessages: queue,
      status: 'in-progress',
      acpSessionId: 'acp-1',
    };
    const sent = await store.savePreservingVolatile(snapshot, { touch: true, baselineMessageCount: 2 });
    expect(sent).toMatchObject({ ...meanwhile, lastUserPromptAt: snapshot.lastUserPromptAt });
    expect(sent?.scheduledRun?.replied).toBe(true);

    snapshot.messages.push(reply('answer'));
    await store.mergeSnapshot(snapshot, { baselineMessageCount: 2 });
    expect(onDisk(id)).toMatchObject(meanwhile);
    expect(texts(onDisk(id))).toEqual(['old', 'old', 'new', 'answer']);

    await store.savePreservingVolatile({ ...snapshot, messages: [] }, { baselineMessageCount: 2 });
    expect(texts(onDisk(id))).toEqual(['old', 'old']);
  });

  it('keeps every stored message if the given number of earlier messages is too high', async () => {
    const session = await stored({ messages: [user('old')] });
    await store.mergeSnapshot({ ...session, messages: [reply('late')] }, { baselineMessageCount: 9 });
    expect(texts(onDisk(session.id))).toEqual(['old', 'late']);
  });
});

describe('changes of a stored session', () => {
  it('run one after the other, so that none is lost', async () => {
    const { id } = await stored();
    await Promise.all([
      ...Array.from({ length: 20 }, (_, used) => store.updateUsage(id, { used, size: 100 })),
      store.addModelHistoryEntry(id, 'p/a'),
      store.updatePermissionMode(id, 'yolo'),
      store.rename(id, 'Last'),
    ]);
    expect(onDisk(id)).toMatchObject({
      title: 'Last',
      usage: { used: 19 },
      permissionMode: 'yolo',
      modelHistory: [{ modelId: 'p/a' }],
    });
  });

  it.each<[string, (id: string) => Promise<Session | null>, 'written' | 'unwritten']>([
    ['the same model', (id) => store.addModelHistoryEntry(id, 'p/a'), 'unwritten'],
    ['the same usage', (id) => store.updateUsage(id, { used: 1, size: 2 }), 'unwritten'],
    ['the same status', (id) => store.updateStatus(id, { status: 'review', needsInput: true }), 'unwritten'],
    ['another status', (id) => store.updateStatus(id, { status: 'closed' }), 'written'],
    ['a session that the user has seen', (id) => store.clearNeedsInput(id), 'written'],
  ])('are written only if they change something: %s', async (_name, change, expected) => {
    const { id, updatedAt } = await stored({
      status: 'review',
      needsInput: true,
      needsInputSince: 5,
      usage: { used: 1, size: 2 },
      modelHistory: [{ messageIndex: 0, modelId: 'p/a' }],
    });
    const before = fs.statSync(store.filePath(id)).ino;
    const result = await change(id);
    expect(result).toMatchObject({ id, needsInputSince: 5 });
    expect(fs.statSync(store.filePath(id)).ino !== before).toBe(expected === 'written');
    expect(onDisk(id).updatedAt, 'keeps its place in the list').toBe(updatedAt);
  });

  it('move it to the top of the list, unless they only archive it', async () => {
    const [old, recent] = [
      await stored({ updatedAt: '2025-01-01T00:00:00.000Z' }),
      await stored({ updatedAt: '2025-01-02T00:00:00.000Z' }),
    ];
    const order = () => store.listMeta().map(({ id }) => id);
    expect(order()).toEqual([recent.id, old.id]);
    await store.update(old.id, { archived: true });
    expect(order()).toEqual([recent.id, old.id]);
    await store.rename(old.id, 'Touched');
    expect(order()).toEqual([old.id, recent.id]);
  });

  it('may give it another id, but never that of another session or a path', async () => {
    const [one, other] = [await stored({ messages: [user('one')] }), await stored({ messages: [user('other')] })];
    await expect(store.update(one.id, { id: other.id })).rejects.toThrow('already exists');
    await expect(store.update(one.id, { id: '../projects' })).rejects.toThrow('Not a session id');
    expect(await store.update(one.id, { id: undefined, pinned: true })).toMatchObject({ id: one.id });
    await store.update(one.id, { id: 'moved' });
    expect(texts(await store.get('moved'))).toEqual(['one']);
    expect(texts(await store.get(other.id))).toEqual(['other']);
    expect(await store.get(one.id)).toBeNull();
    expect(store.findMetaSync(one.id)).toBeUndefined();
  });
});

describe('every change that lists show is reported, and no other:', () => {
  const run = {
    taskId: 't',
    taskName: 'T',
    scheduledFor: 1,
    expiresAt: null,
    replied: false,
    outcome: 'running' as const,
  };

  it.each<[string, 'reported' | 'ignored', (session: Session) => unknown]>([
    ['a new session', 'reported', () => store.create({ scope: 'code' })],
    ['a title', 'reported', ({ id }) => store.rename(id, 'Renamed')],
    ['a pin', 'reported', ({ id }) => store.update(id, { pinned: true })],
    ['the archive', 'reported', ({ id }) => store.update(id, { archived: true })],
    ['a status', 'reported', ({ id }) => store.updateStatus(id, { status: 'in-progress' })],
    ['a session that the user has seen', 'reported', ({ id }) => store.clearNeedsInput(id)],
    ['a permission mode', 'reported', ({ id }) => store.updatePermissionMode(id, 'plan')],
    ['a folder', 'reported', ({ id }) => store.updateCwd(id, '/work')],
    ["the agent's own id", 'reported', ({ id }) => store.updateSessionId(id, 'acp-2')],
    ['another id', 'reported', ({ id }) => store.update(id, { id: 'moved' })],
    ['the end of a scheduled run', 'reported', ({ id }) => store.settleRun(id, 'succeeded')],
    [
      'a prompt',
      'reported',
      (session) =>
        store.savePreservingVolatile({ ...session, lastUserPromptAt: 'now' }, { touch: true, baselineMessageCount: 0 }),
    ],
    ['a deletion', 'reported', ({ id }) => store.delete(id)],
    ['the same title', 'ignored', ({ id, title }) => store.rename(id, title)],
    ['the size of the conversation', 'ignored', ({ id }) => store.updateUsage(id, { used: 1, size: 2 })],
    ['a steer', 'ignored', ({ id }) => store.updateWaitingSteers(id, ['Left'], ['Right'])],
    ['a queued prompt', 'ignored', ({ id }) => store.updateQueuedMessages(id, [])],
  ])('%s is %s', async (_what, expected, change) => {
    const session = await stored({ needsInput: true, scheduledRun: run });
    const listener = vi.fn();
    store.on('sessionMetaChanged', listener);
    await change(session);
    expect(listener.mock.calls.length > 0 ? 'reported' : 'ignored').toBe(expected);
  });

  it("the status of an archived session doesn't change", async () => {
    const { id } = await stored({ archived: true, status: 'review' });
    expect(await store.updateStatus(id, { status: 'closed' })).toMatchObject({ status: 'review' });
  });
});

describe('deleting', () => {
  it('is permanent: later changes do not restore the session, only a save does', async () => {
    const session = await stored();
    await store.delete(session.id);
    await store.delete(session.id);
    expect(store.listMeta()).toEqual([]);
    expect(await store.rename(session.id, 'x')).toBeNull();
    expect(await store.mergeSnapshot(session, { baselineMessageCount: 0 })).toBeNull();
    expect(fs.existsSync(store.filePath(session.id))).toBe(false);
    expect(await store.save(session)).not.toBeNull();
  });

  it('throws if it fails, and the session stays in the lists', async () => {
    const { id } = await stored();
    fs.rmSync(store.filePath(id));
    fs.mkdirSync(store.filePath(id));
    await expect(store.delete(id)).rejects.toThrow();
    expect(store.findMetaSync(id)).toBeDefined();
  });
});

describe('old records', () => {
  const legacy = {
    conversationId: 'old-1',
    sessionId: 'acp-9',
    mode: 'design',
    title: 'Old',
    createdAt: '2024-01-01T00:00:00.000Z',
    environment: { kind: 'local' },
    reviewReason: 'needs-input',
    reviewSince: 7,
    prs: 3,
    model: 'multi',
    modelHistory: [{ messageIndex: 0, modelId: 'multi' }, null],
    usage: { used: -1, size: 0 },
    scheduledRun: { taskId: '' },
    unknownKey: 'kept',
  };

  it('are repaired when read, and the lists show the same', async () => {
    put('old-1', { ...legacy, messages: [user('hi')] });
    await store.bootstrapIndex();
    const repaired = {
      id: 'old-1',
      acpSessionId: 'acp-9',
      scope: 'design',
      status: 'backlog',
      needsInput: true,
      needsInputSince: 7,
      model: MULTI_MODEL_ID,
      codeMode: 'cli',
      permissionMode: 'default',
    };
    expect(store.listMeta()).toMatchObject([repaired]);
    const session = (await store.rename('old-1', 'New'))!;
    expect(session).toMatchObject({
      ...repaired,
      // Marks the session as prompted. Otherwise the agent's terminal would send the description as its first prompt.
      lastUserPromptAt: legacy.createdAt,
      modelHistory: [{ messageIndex: 0, modelId: MULTI_MODEL_ID }],
      unknownKey: 'kept',
    });
    for (const key of ['prs', 'reviewReason', 'usage', 'scheduledRun']) expect(session).not.toHaveProperty(key);
    expect((await store.findByAcpSessionId('acp-9'))?.title).toBe('New');
  });

  it.each([
    [
      "members that don't fit into the head of the file",
      { id: 'a', environment: legacy.environment, firstPrompt: 'x'.repeat(9000), messages: [] },
      true,
    ],
    [
      'a title that equals the key of the conversation',
      { id: 'a', title: 'messages', environment: legacy.environment, messages: [] },
      true,
    ],
    ['members after the conversation', { id: 'a', messages: [], environment: legacy.environment }, true],
    ['no conversation', { id: 'a', environment: legacy.environment }, true],
    ['no environment', { id: 'a', messages: [] }, true],
    ['an environment of another type', { id: 'a', environment: { kind: 'local', extra: 1 }, messages: [] }, false],
  ])('with %s', async (_name, record, listed) => {
    put('a', record);
    fs.writeFileSync(path.join(dir, 'sessions', 'torn.json'), '{"id": "torn", "mess');
    await store.bootstrapIndex();
    expect(store.listMeta().map(({ id }) => id)).toEqual(listed ? ['a'] : []);
  });

  it("are listed and opened by their file's name, whatever id they contain", async () => {
    const { environment } = legacy;
    put('a', { id: 'a', conversationId: 'b', title: 'Two ids', environment, messages: [user('one')] });
    put('copy', { id: 'a', title: 'Copy', environment, messages: [user('two')] });
    await store.bootstrapIndex();
    expect(new Map(store.listMeta().map(({ id, title }) => [id, title]))).toEqual(
      new Map([
        ['a', 'Two ids'],
        ['copy', 'Copy'],
      ]),
    );
    await store.rename('copy', 'New');
    expect(onDisk('copy')).toMatchObject({ title: 'New', messages: [user('two')] });
    expect(onDisk('a')).toMatchObject({ title: 'Two ids', messages: [user('one')] });
  });

  it("that are missing from the lists can still be found by the agent's id", async () => {
    put('a', { id: 'a', environment: { kind: 'moon' }, messages: [], acpSessionId: 'acp' });
    await store.bootstrapIndex();
    expect(await store.findByAcpSessionId('acp')).toMatchObject({ id: 'a' });
    expect(await store.findByAcpSessionId('other')).toBeUndefined();
  });

  it('without a conversation show the text of the file that they refer to', async () => {
    put('stub', { id: 'stub', acpSessionId: 'whole', messages: [] });
    put('whole', { id: 'whole', messages: [user('hi')] });
    expect(JSON.parse((await store.readSessionJson('stub'))!)).toMatchObject({ id: 'whole' });
    expect(await store.readSessionJson('../projects')).toBeNull();
  });
});

describe('a damaged file', () => {
  const holed = (text: string) => text.replace(/two"\n.*/, (part) => '\0'.repeat(part.length));
  const fields = { title: 'Mine', acpSessionId: 'acp', cwd: '/p', messages: ['one', 'two', 'three'].map(user) };
  let notices: string[];
  const start = async () => {
    notices = [];
    store = new SessionStore(path.join(dir, 'sessions'), projects, undefined, (notice) => notices.push(notice));
    await store.bootstrapIndex();
  };

  it.each<[string, (text: string) => string, string[]]>([
    ['with a hole', holed, ['one', 'three']],
    ['that is cut off', (text) => text.slice(0, text.indexOf('three')), ['one', 'two']],
    ['that is empty', () => '', []],
    ['that contains something else', () => '[]', []],
  ])('%s is repaired as far as possible, and kept until its session is deleted', async (_name, damage, left) => {
    const { id } = await stored(fields);
    const damaged = damage(fs.readFileSync(store.filePath(id), 'utf8'));
    await start();
    fs.writeFileSync(store.filePath(id), damaged);

    expect(texts(await store.get(id))).toEqual(left);
    expect(onDisk(id)).toMatchObject({ title: 'Mine', acpSessionId: 'acp', cwd: '/p' });
    expect(texts(await store.get(id))).toEqual(left);
    expect(notices).toHaveLength(1);
    expect(fs.readFileSync(notices[0]!.slice(notices[0]!.indexOf(dir)), 'utf8')).toBe(damaged);
    await store.delete(id);
    expect(fs.readdirSync(path.join(dir, 'sessions'))).toEqual([]);
  });

  it('loses nothing that was read before', async () => {
    const { id } = await stored(fields);
    await start();
    await store.get(id);
    fs.writeFileSync(store.filePath(id), '');
    await store.updateUsage(id, { used: 1, size: 2 });
    expect(texts(onDisk(id))).toEqual(['one', 'two', 'three']);
  });

  it('can be opened if the disk is full, and is not replaced before it could be kept', async () => {
    const { id } = await stored(fields);
    await start();
    const damaged = holed(fs.readFileSync(store.filePath(id), 'utf8'));
    fs.writeFileSync(store.filePath(id), damaged);
    const copy = vi.spyOn(fs.promises, 'copyFile').mockRejectedValue(new Error('no space left on device'));
    expect(texts(await store.get(id))).toEqual(['one', 'three']);
    await store.updateUsage(id, { used: 1, size: 2 });
    expect(fs.readFileSync(store.filePath(id), 'utf8')).toBe(damaged);
    expect(notices).toEqual([]);

    copy.mockRestore();
    await store.whenWritten();
    expect(onDisk(id)).toMatchObject({ usage: { used: 1 } });
    expect(notices).toHaveLength(1);
  });
});

it('finds the sessions of a project, including those stored by its repository', async () => {
  const project = await projects.createProject({ name: 'My App', repository: 'ana/app' });
  const mine = await stored({ repo: 'app' });
  const other = await stored();
  expect(await store.getSession(project.id, other.id)).toBeNull();
  expect((await store.getSession(project.id, mine.id))?.projectId).toBe(project.id);
  expect(onDisk(mine.id)).toMatchObject({ projectId: project.id, updatedAt: mine.updatedAt });
  expect(store.listProjectSessionMetas('').map(({ id }) => id)).toEqual([other.id]);
  expect((await store.listAllSessionsMetas()).map(({ projectId, sessions }) => [projectId, sessions.length])).toEqual([
    [project.id, 1],
    ['', 1],
  ]);
  expect(await store.updateSession('another', mine.id, { title: 'x' })).toBeNull();
});

it('never switches a remote session to the terminal, because the agent would run locally there', async () => {
  const environment = { kind: 'remote', workspaceId: 'ws-1' } as const;
  const { id } = await store.createSession({ title: 'Away', environment, codeMode: 'cli' });
  expect((await store.update(id, { codeMode: 'cli' }))?.codeMode).toBe('chat');
  // As an older version of the application may have stored it.
  const file = path.join(dir, 'sessions', `${id}.json`);
  fs.writeFileSync(file, fs.readFileSync(file, 'utf8').replace('"codeMode": "chat"', '"codeMode": "cli"'));
  expect(fs.readFileSync(file, 'utf8')).toContain('"codeMode": "cli"');
  const restarted = new SessionStore(path.join(dir, 'sessions'), projects);
  await restarted.bootstrapIndex();
  expect([(await restarted.get(id))?.codeMode, restarted.findMetaSync(id)?.codeMode]).toEqual(['chat', 'chat']);
});

it('survives being killed at any moment: every file can be parsed and no written prompt is missing', async () => {
  let child: ChildProcess | undefined;
  const acknowledged: Record<string, number> = {};
  try {
    const program = await bundleProgram('main/sessions/testing/writeSessions.ts', dir, 'writeSessions');
    for (let round = 0; round < 4; round++) {
      child = fork(program, [path.join(dir, 'sessions')], {
        stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
      });
      child.on('message', ({ id, count }: { id: string; count: number }) => (acknowledged[id] = count));
      await once(child, 'message');
      await wait(10 + round * 13);
      const exit = once(child, 'exit');
      child.kill('SIGKILL');
      await exit;
    }
  } finally {
    child?.kill('SIGKILL');
  }
  for (const file of await store.listFiles())
    expect(() => JSON.parse(fs.readFileSync(path.join(dir, 'sessions', file), 'utf8'))).not.toThrow();
  await store.bootstrapIndex();
  for (const [id, count] of Object.entries(acknowledged))
    expect((await store.get(id))?.messages.length).toBeGreaterThanOrEqual(count);
  expect(store.listMeta().length).toBeGreaterThanOrEqual(4);
});
