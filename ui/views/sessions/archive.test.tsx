// Archiving sessions and deleting them: what the user is told, and the requests to the main process.
import { QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { WorktreeDirt } from '@/shared/types/git';
import type { SessionMeta } from '@/shared/types/session';
import { route } from '@/ui/foundation/eventDispatcher';
import { queryClient } from '@/ui/foundation/queryClient';
import { StatusRegion } from '@/ui/foundation/kit/StatusRegion';
import { CodeModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { useCodeSessionStore } from '@/ui/foundation/session/sessionStore';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { CodeViewContainer } from '../code/CodeViewContainer';
import { worktreeWarning } from './worktreeDirt';

const UNCOUNTED = 'any work that could not be counted';
const dirt = (sessionId: string, fields: Partial<WorktreeDirt> = {}): WorktreeDirt => ({
  sessionId,
  dirtyFiles: 0,
  unpushedCommits: 0,
  hasUpstream: true,
  ...fields,
});
let sessions: SessionMeta[];
let check: (ids: string[]) => unknown;
let update: (patch: Partial<SessionMeta>) => SessionMeta;
let calls: ReturnType<typeof stubBridge>;
const callsOf = (name: string) => calls.filter(([called]) => called === name).map(([, ...args]) => args);

beforeEach(() => {
  useCodeSessionStore.setState(useCodeSessionStore.getInitialState(), true);
  useSessionDataStore.setState(useSessionDataStore.getInitialState(), true);
  check = () => [];
  calls = stubBridge({
    getConfig: () => ({}),
    getUiState: () => ({ sidebar: { collapsedSections: {} } }),
    listProjects: () => [
      { id: 'shop', name: 'Shop', folderPath: '/shop' },
      { id: 'tides', name: 'Tides', folderPath: '/tides' },
    ],
    ptyList: () => [],
    listAllSessionsMetas: () => [{ projectId: 'shop', sessions }],
    checkDirtyWorktrees: (ids: string[]) => check(ids),
    updateSession: (_projectId: string, _id: string, patch: Partial<SessionMeta>) => update(patch),
    deleteSession: (_projectId: string, id: string) =>
      route({ type: 'sessionMetasChanged', sessions: sessions.filter((each) => each.id !== id) }),
    clearArchivedSessions: () => ({ deletedCount: sessions.filter(({ archived }) => archived).length }),
  });
});
afterEach(cleanup);

const session = (id: string, fields: Partial<SessionMeta> = {}): SessionMeta =>
  ({
    id,
    title: id,
    scope: 'code',
    projectId: 'shop',
    status: 'backlog',
    cwd: `/worktrees/${id}`,
    environment: { kind: 'local' },
    ...fields,
  }) as SessionMeta;
const inWorktree = (id: string) => session(id, { archived: true, isWorktree: true });

const show = () =>
  act(async () => {
    render(
      <QueryClientProvider client={queryClient}>
        <CodeModeSessionProvider>
          <CodeViewContainer />
        </CodeModeSessionProvider>
        <StatusRegion />
      </QueryClientProvider>,
    );
  });
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });
const click = (element: HTMLElement) => act(async () => element.click());
const askToClear = async () => {
  const menu = button('Archive options');
  await act(async () => void menu.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })));
  await click(screen.getByRole('menuitem', { name: 'Clear archive…' }));
  await screen.findByRole('dialog');
};
const warning = async () => (await screen.findByRole('alert')).textContent;

it('names everything that is lost with the worktrees', () => {
  const entries = [dirt('a', { dirtyFiles: 3, hasUpstream: false }), dirt('b', { unpushedCommits: 1 })];
  expect(
    [[], entries.slice(1), entries, [dirt('c', { hasUpstream: false }), entries[0]!]].map((lost) =>
      worktreeWarning(lost),
    ),
  ).toEqual([
    undefined,
    'Deleting this worktree will destroy 1 unpushed commit.',
    `Deleting these worktrees will destroy 3 uncommitted files, 1 unpushed commit, ${UNCOUNTED}.`,
    `Deleting these worktrees will destroy 3 uncommitted files, ${UNCOUNTED}.`,
  ]);
});

it.each([
  { fails: false, announced: ['Archived'], focused: 'Collapse Shop' },
  { fails: true, announced: [], focused: 'Archive only' },
])('says whether the only session was archived, and keeps the focus in the sidebar: $announced', async (expected) => {
  sessions = [session('only')];
  update = (patch) => {
    if (expected.fails) throw new Error('The disk is full.');
    return session('only', patch);
  };
  await show();
  const announcements = () => [...screen.getByRole('status').children].map((line) => line.getAttribute('data-text'));
  const before = announcements().length;
  button('Archive only').focus();
  await click(button('Archive only'));
  expect(announcements().slice(before)).toEqual(expected.announced);
  expect(document.activeElement?.getAttribute('aria-label')).toBe(expected.focused);
});

it('scrolls to the session that is opened, but not to the archive when that session is archived', async () => {
  const scrolled = vi.spyOn(Element.prototype, 'scrollIntoView').mockReturnValue();
  const rows = () => scrolled.mock.contexts.map((row) => (row as HTMLElement).dataset.row);
  sessions = [session('open'), session('next'), session('old', { archived: true })];
  update = (patch) => session('open', patch);
  await show();
  await click(button('Archive open'));
  expect([button('Unarchive open').disabled, rows()]).toEqual([false, ['open']]);
  await click(screen.getByTitle('old'));
  expect(rows()).toEqual(['open', 'old']);
  scrolled.mockRestore();
});

it('deletes a session after checking its worktree, and shows the next session', async () => {
  sessions = [session('next'), inWorktree('old')];
  let answer = (_dirt: WorktreeDirt[]) => {};
  check = () => new Promise((resolve) => (answer = resolve));
  await show();
  await click(screen.getByTitle('old'));
  await click(button('Delete old'));
  expect(button('Delete').disabled).toBe(true);
  await act(async () => answer([dirt('old', { dirtyFiles: 1 })]));
  expect(await warning()).toBe('Deleting this worktree will destroy 1 uncommitted file.');
  await click(screen.getByRole('checkbox'));
  expect(screen.queryByRole('alert')).toBeNull();
  await click(button('Delete'));
  expect(callsOf('deleteSession')).toEqual([['shop', 'old', { deleteWorktree: false }]]);
  expect(useCodeSessionStore.getState().activeSessionId).toBe('next');
});

it('shows a session of the same project after deleting the one on screen', async () => {
  sessions = [
    session('other'),
    session('next', { projectId: 'tides' }),
    session('old', { projectId: 'tides', archived: true }),
  ];
  await show();
  await click(screen.getByTitle('old'));
  await click(button('Delete old'));
  await click(button('Delete'));
  expect(useCodeSessionStore.getState().activeSessionId).toBe('next');
});

it('warns about a worktree that could not be checked', async () => {
  sessions = [inWorktree('old')];
  check = () => Promise.reject(new Error('no git'));
  await show();
  await click(button('Delete old'));
  expect(await warning()).toBe(`Deleting this worktree will destroy ${UNCOUNTED}.`);
});

it('clears the archive with a choice for each worktree, and checks 500 at a time', async () => {
  sessions = [
    ...Array.from({ length: 501 }, (_, index) => inWorktree(`s${index}`)),
    session('plain', { archived: true }),
  ];
  check = (ids) => (ids.includes('s500') ? [dirt('s500', { unpushedCommits: 2 })] : []);
  await show();
  await askToClear();
  expect(callsOf('checkDirtyWorktrees').map(([ids]) => (ids as string[]).length)).toEqual([500, 1]);
  expect(await warning()).toBe('Deleting this worktree will destroy 2 unpushed commits.');
  await click(screen.getByLabelText('s0'));
  await click(button('Clear archive'));
  expect(callsOf('clearArchivedSessions')).toEqual([['shop', 'code', { deleteWorktreesById: { s0: false } }]]);
});
