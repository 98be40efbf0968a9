import { beforeEach, expect, it, vi } from 'vitest';
import type { SessionMetaView } from '@/bridge/events';
import { useChatStore, useDesignSessionStore } from '../session/sessionStore';
import { openCommittedSession } from '../session/sessionStores';
import { stubBridge } from '../session/testing/testSession';
import { findSessionByAnyId, useSessionDataStore } from './sessionDataStore';
import { useSessionUiStore } from './sessionUiStore';

const store = useSessionDataStore;
const { loadSessions, loadAllSessions, clearProjectSessions, applyEvent } = store.getState();
const EMPTY = {
  sessionsByProject: {},
  sessionScopeById: {},
  loadingSessions: {},
  loadingAllSessions: false,
  sessionListError: {},
};
const session = (id: string, fields: Partial<SessionMetaView> = {}) =>
  ({ id, projectId: 'p', scope: 'code', title: id, ...fields }) as SessionMetaView;
const listed = () => store.getState().sessionsByProject.p?.map(({ id }) => id);

/** Requests that wait until the test answers them, in the order in which they were made. */
let requests: { answer(ids: string[]): Promise<void>; fail(): Promise<void> }[] = [];
const settle = () => new Promise<void>((resolve) => setTimeout(resolve));
const request = (reply: (sessions: SessionMetaView[]) => unknown) => () =>
  new Promise((resolve) => {
    requests.push({
      answer: (ids) => (resolve({ ok: true, data: reply(ids.map((id) => session(id))) }), settle()),
      fail: () => (resolve({ ok: false, error: { code: 'UNKNOWN', message: 'no disk' } }), settle()),
    });
  });

beforeEach(() => {
  requests = [];
  store.setState(EMPTY);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.stubGlobal('vexel', {
    listSessions: request((sessions) => sessions),
    listAllSessionsMetas: request((sessions) => [{ projectId: 'p', sessions }]),
  });
});

const one = () => loadSessions('p');
const all = loadAllSessions;
const forget = () => clearProjectSessions('p');

// The requests are numbered as they were made; each is answered with a list that holds its number.
it.each([
  ['the newer of two loads', [one, one], [1, 0], ['1']],
  ['a load that began after the load of all and ended before it', [all, one], [1, 0], ['1']],
  ['a load that began after the load of all and ends after it', [all, one], [0, 1], ['1']],
  ['the load of all over an older one that is still under way', [one, all], [1, 0], ['1']],
  ['nothing of a project that was forgotten', [one, all, forget], [0, 1], undefined],
])('shows %s', async (_case, steps, answers, expected) => {
  steps.forEach((step) => void step());
  for (const number of answers) await requests[number]!.answer([String(number)]);
  expect(listed()).toEqual(expected);
  expect([store.getState().loadingAllSessions, store.getState().loadingSessions.p ?? false]).toEqual([false, false]);
});

it('keeps the list when a load fails, and reads all again at the next change', async () => {
  void one();
  await requests[0]!.answer(['a']);
  void all();
  await requests[1]!.fail();
  expect([listed(), store.getState().sessionListError.__bulk__]).toEqual([['a'], 'no disk']);
  applyEvent({ type: 'sessionsChanged', projectId: 'q' });
  await requests[2]!.answer(['a', 'b']);
  expect([listed(), store.getState().sessionListError.__bulk__]).toEqual([['a', 'b'], null]);
});

it('keeps what a fresh list has not changed as the same objects, which are not drawn again', async () => {
  void one();
  await requests[0]!.answer(['a', 'b']);
  const before = store.getState().sessionsByProject;
  void all();
  await requests[1]!.answer(['a', 'b']);
  expect(store.getState().sessionsByProject).toBe(before);
  void one();
  await requests[2]!.answer(['c', 'b']);
  expect(store.getState().sessionsByProject.p![1]).toBe(before.p![1]);
  expect(store.getState().sessionScopeById).toEqual({ b: 'code', c: 'code' });
});

it('brings loaded lists up to date without adding to them', () => {
  const known = session('a', { lastUserPromptAt: '2026-01-01', pinned: true, acpSessionId: 'acp' });
  store.setState({ sessionsByProject: { p: [known, session('b')] } });
  applyEvent({
    type: 'sessionMetasChanged',
    sessions: [session('a', { title: 'New', cwd: '/late', archived: true }), session('b'), session('c')],
  });
  const [a, b] = store.getState().sessionsByProject.p!;
  expect(a).toEqual({ ...known, title: 'New', cwd: '/late', pinned: undefined, acpSessionId: undefined });
  expect(listed()).toEqual(['a', 'b']);
  expect(store.getState().sessionScopeById).toEqual({ a: 'code', b: 'code', c: 'code' });

  const before = store.getState();
  applyEvent({ type: 'sessionMetasChanged', sessions: [session('a', { title: 'New', cwd: '/late' }), session('b')] });
  expect(store.getState()).toBe(before);
  expect(findSessionByAnyId('b')).toBe(b);

  // Deleted, while its files still are on their way.
  applyEvent({ type: 'sessionMetasChanged', sessions: [session('b')] });
  expect(listed()).toEqual(['b']);
});

it('empties the archive of one mode by project, and without one by session', async () => {
  const archived = (id: string, fields: Partial<SessionMetaView> = {}) => session(id, { archived: true, ...fields });
  const p = [archived('a'), archived('b'), archived('chat', { scope: 'chat' }), session('open')];
  const loose = [archived('d', { projectId: '' }), archived('e', { projectId: '' })];
  store.setState({ sessionsByProject: { p, q: [archived('c', { projectId: 'q' })], '': loose } });
  const { clearArchivedSessions } = store.getState();

  stubBridge({ clearArchivedSessions: () => Promise.reject(new Error('no disk')) });
  await expect(clearArchivedSessions('p')).rejects.toThrow('no disk');
  expect(listed()).toHaveLength(4);

  // One of the two had been deleted elsewhere.
  const calls = stubBridge({ clearArchivedSessions: () => ({ deletedCount: 1 }) });
  const opts = { deleteWorktreesById: { a: false, e: false } };
  expect(await clearArchivedSessions('never loaded')).toBe(0);
  expect(await clearArchivedSessions(undefined, 'code', opts)).toBe(4);
  expect(calls).toEqual([
    ['clearArchivedSessions', 'p', 'code', opts],
    ['clearArchivedSessions', 'q', 'code', opts],
    ['deleteSession', '', 'd', { deleteWorktree: undefined }],
    ['deleteSession', '', 'e', { deleteWorktree: false }],
  ]);
  const { sessionsByProject } = store.getState();
  expect([listed(), sessionsByProject.q, sessionsByProject['']]).toEqual([['chat', 'open'], [], []]);
});

it('shows a session at once, and takes that back only if nothing else was chosen', async () => {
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

it('turns the lists of one project to that of a design which opens from elsewhere, and back when it does not open', async () => {
  const inProject = (projectId: string) => ({ view: 'project', projectId }) as const;
  store.setState({
    sessionsByProject: { p: [session('here')], q: [session('there', { projectId: 'q' })] },
  });
  const { setActiveProject } = useSessionUiStore.getState();
  const shown = () => useSessionUiStore.getState().activeProject;
  setActiveProject(inProject('p'));
  useDesignSessionStore.getState().setActiveSession('here');
  const opening = openCommittedSession('design', 'there', () => Promise.reject(new Error('gone')));
  expect(shown()).toEqual(inProject('q'));
  await opening;
  expect(shown()).toEqual(inProject('p'));

  setActiveProject({ view: 'all' });
  await openCommittedSession('design', 'there', () => Promise.resolve());
  expect(shown()).toEqual({ view: 'all' });
});
