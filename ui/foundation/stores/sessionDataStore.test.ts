import { beforeEach, expect, it, vi } from 'vitest';
import type { SessionMeta } from '@/shared/types/session';
import { useChatStore, useDesignSessionStore } from '../session/sessionStore';
import { openCommittedSession } from '../session/sessionStores';
import { stubBridge } from '../session/testing/testSession';
import { findSessionByAnyId, useSessionDataStore } from './sessionDataStore';
import { useSessionUiStore } from './sessionUiStore';
import { useUiStore } from './uiStore';

const store = useSessionDataStore;
const { applyEvent, loadSessions } = store.getState();
const session = (id: string, fields: Partial<SessionMeta> = {}) =>
  ({ id, projectId: 'p', scope: 'code', title: id, environment: { kind: 'local' }, ...fields }) as SessionMeta;
const listed = () => store.getState().sessions.map(({ id }) => id);
const emit = (...sessions: SessionMeta[]) => applyEvent({ type: 'sessionMetasChanged', sessions });

beforeEach(() => store.setState(store.getInitialState(), true));

it('reads the list once, retries after a failure, and from then on follows the events', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  let isBroken = true;
  const calls = stubBridge({
    listAllSessionsMetas() {
      if (isBroken) throw new Error('no disk');
      return ['p', 'q'].map((projectId) => ({ projectId, sessions: [session(projectId, { projectId })] }));
    },
  });
  await loadSessions();
  expect(store.getState()).toMatchObject({ isListed: false, listError: expect.stringContaining('no disk') });
  isBroken = false;
  applyEvent({ type: 'sessionsChanged', projectId: 'q' });
  await expect.poll(listed).toEqual(['p', 'q']);
  expect(store.getState()).toMatchObject({ isListed: true, listError: undefined });
  applyEvent({ type: 'sessionsChanged', projectId: 'q' });
  await loadSessions();
  emit(session('q'), session('new'));
  expect([listed(), calls.length]).toEqual([['q', 'new'], 2]);
});

it('keeps unchanged sessions as the same objects, so that they do not render again', () => {
  const remote = { environment: { kind: 'remote', workspaceId: 'w' } } as const;
  const reported = () => [session('a', remote), session('b', { pinned: true }), session('c')];
  emit(...reported());
  const before = store.getState();
  emit(...reported());
  expect(store.getState()).toBe(before);
  emit(session('c'), session('a', { environment: { kind: 'remote', workspaceId: 'x' } }), session('b'));
  const [c, a, b] = store.getState().sessions;
  expect([c === before.sessions[2], a === before.sessions[0], b!.pinned]).toEqual([true, false, undefined]);
});

it('updates a session in its place, and puts a new one first', async () => {
  stubBridge({
    updateSession: (_projectId: string, id: string, patch: object) => (id === 'gone' ? null : session(id, patch)),
    createAndOpenSession: () => session('created'),
  });
  emit(session('a'), session('b', { acpSessionId: 'of-b' }));
  await expect(store.getState().updateSession('p', 'gone', { pinned: true })).rejects.toThrow('missing');
  await store.getState().updateSession('p', 'a', { title: 'Renamed' });
  await store.getState().createAndOpenSession({ projectId: 'p', title: 'created', isWorktree: false } as never);
  const tabs = [session('b', { title: 'Named by its agent', acpSessionId: 'of-b' })];
  applyEvent({ type: 'tabState', scope: 'code', tabs, activeSessionId: 'b', streamingSessionIds: [] });
  expect(store.getState().sessions.map(({ title }) => title)).toEqual(['created', 'Renamed', 'Named by its agent']);
  expect(findSessionByAnyId('of-b')?.id).toBe('b');
});

it('clears the archive of a mode per project, and one by one for sessions without a project', async () => {
  const archived = (id: string, fields: Partial<SessionMeta> = {}) => session(id, { archived: true, ...fields });
  emit(
    archived('a'),
    archived('b'),
    archived('chat', { scope: 'chat' }),
    session('open'),
    archived('c', { projectId: 'q' }),
    archived('d', { projectId: '' }),
    archived('e', { projectId: '' }),
  );
  const { clearArchivedSessions } = store.getState();
  stubBridge({ clearArchivedSessions: () => Promise.reject(new Error('no disk')) });
  await expect(clearArchivedSessions('p')).rejects.toThrow('no disk');

  // One of the two sessions had already been deleted elsewhere.
  const calls = stubBridge({ clearArchivedSessions: () => ({ deletedCount: 1 }) });
  const opts = { deleteWorktreesById: { a: false, e: false } };
  expect(await clearArchivedSessions('unknown')).toBe(0);
  expect(await clearArchivedSessions(undefined, 'code', opts)).toBe(4);
  expect(calls).toEqual([
    ['clearArchivedSessions', 'p', 'code', opts],
    ['clearArchivedSessions', 'q', 'code', opts],
    ['deleteSession', '', 'd', { deleteWorktree: undefined }],
    ['deleteSession', '', 'e', { deleteWorktree: false }],
  ]);
});

it('shows a session immediately, and undoes a failed selection only if nothing else was chosen', async () => {
  const select = useChatStore.getState().setActiveSession;
  const active = () => useChatStore.getState().activeSessionId;
  const failure = new Error('no such session');
  const onError = vi.fn();
  select('first');
  const opening = openCommittedSession('chat', 'second', () => Promise.reject(failure), onError);
  expect(active()).toBe('second');
  await opening;
  expect([active(), onError.mock.calls]).toEqual(['first', [[failure]]]);

  const overtaken = openCommittedSession('chat', 'second', () => Promise.reject(failure), onError);
  select('third');
  await overtaken;
  expect(active()).toBe('third');
});

it('switches the lists to the project of a design from elsewhere, and back if opening fails', async () => {
  const inProject = (projectId: string) => ({ view: 'project', projectId }) as const;
  emit(session('here'), session('there', { projectId: 'q' }));
  const { setActiveProject } = useSessionUiStore.getState();
  const shown = () => useSessionUiStore.getState().activeProject;
  useUiStore.setState({ activeAppMode: 'design' });
  setActiveProject(inProject('p'));
  useDesignSessionStore.getState().setActiveSession('here');
  const open = () => openCommittedSession('design', 'there', () => Promise.reject(new Error('gone')));
  const opening = open();
  expect(shown()).toEqual(inProject('q'));
  await opening;
  expect(shown()).toEqual(inProject('p'));

  // All modes share the filter, so a change would now replace the session on screen.
  const openingInBackground = open();
  useUiStore.setState({ activeAppMode: 'code' });
  await openingInBackground;
  expect(shown()).toEqual(inProject('q'));

  useUiStore.setState({ activeAppMode: 'design' });
  setActiveProject({ view: 'all' });
  await openCommittedSession('design', 'there', () => Promise.resolve());
  expect(shown()).toEqual({ view: 'all' });
});
