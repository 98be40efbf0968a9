// Checks the tabs, with real session files.
import fs from 'node:fs/promises';
import { beforeEach, describe, expect, it } from 'vitest';
import { ProjectStore } from '@/main/sessions/projectStore';
import { SessionStore } from '@/main/sessions/sessionStore';
import { UnsentPrompts } from '@/main/sessions/unsentPrompts';
import type { ScheduledRunMarker, Session } from '@/shared/types/session';
import { useTempDir } from '@/test/support/tempDir';
import { SessionManager } from './sessionManager';

const dir = useTempDir();
let store: SessionStore;
let values: Map<string, unknown>;

const manager = () =>
  new SessionManager(
    store,
    {
      get: (key) => values.get(key),
      set: async (key, value) => void values.set(key, structuredClone(value)),
    },
    new UnsentPrompts(`${dir()}/_unsent`),
  );

const run: ScheduledRunMarker = {
  taskId: 't',
  taskName: 'T',
  scheduledFor: 0,
  expiresAt: null,
  replied: false,
  outcome: 'succeeded',
};

async function save(id: string, fields: Partial<Session> = {}): Promise<void> {
  const draft = store.create({ scope: fields.scope ?? 'chat' });
  store.evict(draft.id);
  await store.save({ ...draft, id, ...fields });
}

beforeEach(() => {
  store = new SessionStore(dir(), new ProjectStore(`${dir()}/_projects.json`));
  values = new Map();
});

describe('after a restart', () => {
  beforeEach(async () => {
    for (const id of ['a', 'b']) await save(id);
    await save('c', { scope: 'code' });
    await save('r', { scheduledRun: run });
  });

  it.each([
    [
      { chat: ['gone', 'a', 'r', 'b'], code: ['c'] },
      { chat: 'b' },
      'code',
      { scope: 'code', tabs: ['c'], chat: ['a', 'b'], active: 'b' },
    ],
    [
      { chat: ['a', 'b'], code: 'c' },
      { chat: 'gone' },
      'design',
      { scope: 'design', tabs: [], chat: ['a', 'b'], active: 'a' },
    ],
    // The user was beginning a new chat.
    [{ chat: ['a', 'b'] }, {}, 'chat', { scope: 'chat', tabs: ['a', 'b'], chat: ['a', 'b'], active: undefined }],
    [{ code: ['c'] }, 'c', 'nowhere', { scope: 'code', tabs: ['c'], chat: [], active: undefined }],
    [['a', 'gone', 'b'], 'b', 'code', { scope: 'chat', tabs: ['a', 'b'], chat: ['a', 'b'], active: 'b' }],
  ])('restores the tabs from %j, %j, %j that still exist', async (openTabs, activeTab, activeScope, expected) => {
    values = new Map<string, unknown>([
      ['vexel.openTabs', openTabs],
      ['vexel.activeTab', activeTab],
      ['vexel.activeScope', activeScope],
    ]);
    const before = new Map(values);
    const tabs = manager();
    expect(await tabs.restoreTabState()).toBe(true);
    expect({
      scope: tabs.activeScope,
      tabs: tabs.tabs,
      chat: tabs.tabsForScope('chat'),
      active: tabs.activeSessionIdForScope('chat'),
    }).toEqual(expected);
    expect(values).toEqual(before);
  });
});

it('switches to the next visible tab when the active one is closed', async () => {
  const tabs = manager();
  await save('a', { pinned: true });
  await save('b', { createdAt: '2025-01-02T00:00:00.000Z' });
  await save('c', { scheduledRun: run });
  await save('d', { createdAt: '2025-01-01T00:00:00.000Z' });
  values.set('vexel.openTabs', { chat: ['b', 'a', 'd'] });
  await tabs.restoreTabState();
  await tabs.openSession('b');
  expect(await tabs.closeTab('b')).toEqual({ switchToId: 'd' });
  expect(await tabs.closeTab('a')).toEqual({});
  await tabs.openSession('c');
  expect(tabs.tabs).toEqual(['d', 'c']);
  await tabs.openSession('d');
  // The tab of a run is closed when another tab becomes active.
  expect(tabs.tabs).toEqual(['d']);
  expect(await tabs.closeTab('d')).toEqual({});
  expect(values.get('vexel.activeTab')).toEqual({});
});

it("opens a session by the agent's id, and deletes the empty placeholder with that id", async () => {
  await save('real', { acpSessionId: 'acp', scope: 'code' });
  await save('acp');
  const tabs = manager();
  expect(await tabs.openSession('acp')).toMatchObject({ id: 'real' });
  expect([tabs.activeScope, tabs.tabs]).toEqual(['code', ['real']]);
  expect(store.listMeta().map(({ id }) => id)).toEqual(['real']);
  expect(await tabs.resolveFileId('acp')).toBe('real');
});

it('recreates a session from its entry in the list if another program has deleted its file', async () => {
  const known = {
    scope: 'code',
    title: 'Mine',
    projectId: 'p',
    codeMode: 'chat',
    cwd: '/p',
    acpSessionId: 'acp',
  } as const;
  await save('mine', known);
  await fs.rm(store.filePath('mine'));
  expect(await manager().openSession('mine')).toMatchObject({ id: 'mine', ...known, messages: [] });
  expect(await store.get('mine')).toMatchObject(known);
});

it('recreates a missing record, but neither replaces an unreadable file nor recreates a deleted session', async () => {
  const tabs = manager();
  expect(await tabs.openSession('lost', { recreateIfMissing: false })).toBeNull();
  expect(await tabs.openSession('lost')).toMatchObject({ id: 'lost', title: 'New conversation', messages: [] });
  await fs.writeFile(store.filePath('broken'), '{"id":"broken","messages":[{"role":"us');
  await expect(tabs.openSession('broken')).rejects.toThrow('could not be read');
  expect(await fs.readFile(store.filePath('broken'), 'utf8')).toContain('"role":"us');
  await tabs.deleteSessionTab('lost');
  expect(await tabs.openSession('lost')).toBeNull();
});
