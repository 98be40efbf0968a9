// Tests the code mode with a main process whose replies each test controls.
import { QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { Profiler } from 'react';
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { StoreApi } from 'zustand';
import type { Project } from '@/shared/types/project';
import type { SessionMeta } from '@/shared/types/session';
import { type RoutedEvent, route } from '@/ui/foundation/eventDispatcher';
import { fetchParts } from '@/ui/foundation/kit/afterFirstScreen';
import { queryClient } from '@/ui/foundation/queryClient';
import { CodeModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { useCodeSessionStore as store } from '@/ui/foundation/session/sessionStore';
import { lastActiveProjectByScope } from '@/ui/foundation/session/sessionStores';
import { newSessionDraft, stubBridge } from '@/ui/foundation/session/testing/testSession';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { CodeViewContainer } from './CodeViewContainer';

const reset = <S,>(each: StoreApi<S>) => each.setState(each.getInitialState(), true);
let projects: Project[];
let sessions: SessionMeta[];
let answers: Record<string, (...args: never[]) => unknown>;
let calls: ReturnType<typeof stubBridge>;
const callsOf = (name: string) => calls.filter(([called]) => called === name).map(([, ...args]) => args);

beforeAll(fetchParts);
beforeEach(() => {
  reset(store);
  reset(useProjectStore);
  reset(useSessionDataStore);
  reset(useSessionUiStore);
  reset(useUiStore);
  lastActiveProjectByScope.clear();
  useUiStore.getState().setActiveAppMode('code');
  projects = [project('shop'), project('home', { name: 'Home', isDefault: true })];
  sessions = [];
  answers = {
    getConfig: () => ({}),
    getUiState: () => ({ sidebar: { collapsedSections: {} } }),
    listProjects: () => projects,
    ptyList: () => [],
    listAllSessionsMetas: () =>
      [...new Set(sessions.map(({ projectId }) => projectId))].map((projectId) => ({
        projectId,
        sessions: sessions.filter((each) => each.projectId === projectId),
      })),
    updateSession: (_projectId: string, id: string, patch: object) => ({
      ...sessions.find((each) => each.id === id),
      ...patch,
    }),
  };
  calls = stubBridge(answers);
});
afterEach(cleanup);

const project = (id: string, fields: Partial<Project> = {}): Project => ({
  id,
  name: id,
  folderPath: `/work/${id}`,
  repository: '',
  createdAt: 0,
  updatedAt: 0,
  ...fields,
});
/** Makes each session older than the previous one. */
let age = 0;
const session = (id: string, projectId = 'shop', fields: Partial<SessionMeta> = {}): SessionMeta =>
  ({
    id,
    title: id,
    scope: 'code',
    projectId,
    status: 'backlog',
    codeMode: 'chat',
    cwd: `/work/${projectId}`,
    createdAt: new Date(2e12 - ++age * 1000).toISOString(),
    environment: { kind: 'local' },
    ...fields,
  }) as SessionMeta;
const several = (count: number, ...rest: [projectId?: string, fields?: Partial<SessionMeta>]) =>
  Array.from({ length: count }, (_, index) => session(`s${index}`, ...rest));

const emit = (...events: RoutedEvent[]) => act(() => events.forEach((event) => route(event)));
const tabState = (tabs: SessionMeta[], activeSessionId: string | null): RoutedEvent => ({
  type: 'tabState',
  scope: 'code',
  tabs,
  activeSessionId,
  streamingSessionIds: [],
});
const show = () =>
  act(async () => {
    render(
      <QueryClientProvider client={queryClient}>
        <CodeModeSessionProvider>
          <CodeViewContainer />
        </CodeModeSessionProvider>
      </QueryClientProvider>,
    );
  });
const click = (name: string | RegExp) => act(async () => screen.getByRole('button', { name }).click());
const sections = () =>
  within(screen.getByRole('navigation'))
    .getAllByRole('region')
    .map((region) => [
      region.getAttribute('aria-label'),
      ...within(region)
        .queryAllByRole('listitem')
        .map((row) => row.textContent),
    ]);
const open = (title: string) => act(async () => screen.getByTitle(title).click());
const active = () => document.querySelector('[data-row] [aria-current]')?.textContent;
const composer = () => screen.queryByRole('textbox', { name: /New code session/ });

it('lists every project with its sessions, then those of unknown projects, and one archive for all', async () => {
  sessions = [
    session('old'),
    session('pinned', 'shop', { pinned: true }),
    session('gone', 'my-old-project'),
    session('loose', ''),
    session('away', 'shop', { archived: true }),
    session('put by', 'home', { archived: true, pinned: true }),
  ];
  await show();
  expect(sections()).toEqual([
    ['Home'],
    ['shop', 'pinned', 'old'],
    ['My Old Project', 'gone'],
    ['No project', 'loose'],
    ['Archive', 'put by', 'away'],
  ]);
  expect(screen.getAllByRole('button', { name: /^New session in/ })).toHaveLength(2);
  const actions = (title: string) =>
    screen.getAllByLabelText(new RegExp(`^\\w+ ${title}$`)).map((button) => button.getAttribute('aria-label'));
  expect(actions('pinned')).toEqual(['Unpin pinned', 'Rename pinned', 'Archive pinned']);
  expect(actions('away')).toEqual(['Unarchive away', 'Delete away']);
  await click('Archive old');
  expect(callsOf('updateSession')).toEqual([['shop', 'old', { archived: true }]]);
  expect(sections().at(-1)).toEqual(['Archive', 'put by', 'old', 'away']);
});

it('shows the status of each session', async () => {
  sessions = [
    session('running', 'shop', { status: 'in-progress', needsInput: true }),
    session('asking', 'shop', { needsInput: true }),
    session('begun before this page', 'shop', { status: 'in-progress' }),
    session('left', 'shop', { status: 'in-progress' }),
    session('archived', 'shop', { status: 'in-progress', archived: true }),
  ];
  await show();
  const streamingSessionIds = ['begun before this page'];
  emit({ type: 'tabState', scope: 'code', tabs: [], activeSessionId: null, streamingSessionIds });
  emit({ type: 'streamStart', sessionId: 'running' }, { type: 'streamStart', sessionId: 'archived' });
  const marks = screen
    .getAllByRole('listitem')
    .map((row) => [row.textContent, row.querySelector('[role=img]')!.getAttribute('aria-label')]);
  expect(marks).toEqual([
    ['running', 'Needs you'],
    ['asking', 'Needs you'],
    ['begun before this page', 'In Progress'],
    ['left', 'In Progress'],
    ['archived', 'Archived'],
  ]);
  expect(document.querySelectorAll('[data-row] .animate-spin')).toHaveLength(2);
});

it('says where a remote session runs, in a badge beside the button that opens it', async () => {
  answers.listRemoteWorkspaces = () => [{ id: 'harbour', name: 'Harbour', status: 'ACTIVE' }];
  sessions = ['harbour', 'elsewhere'].map((workspaceId) =>
    session(workspaceId, 'shop', { environment: { kind: 'remote', workspaceId } }),
  );
  await show();
  const badge = await screen.findByRole('img', { name: 'Runs remotely in Harbour' });
  const other = screen.getByRole('img', { name: 'Runs in a remote workspace' });
  expect([badge, other].map((image) => [image.tabIndex, image.closest('button')])).toEqual([
    [0, null],
    [-1, null],
  ]);
  await act(async () => other.click());
  expect(active()).toBe('elsewhere');
});

it('shows the first five sessions of a project and the active one, and the others on request', async () => {
  sessions = several(8);
  await show();
  await click('See 3 more');
  await open('s6');
  await click('Show less');
  expect(sections()[1]).toEqual(['shop', 's6', 's0', 's1', 's2', 's3']);
  // A double click on "s1" moves the rows, so its second half hits the next one.
  await open('s1');
  fireEvent.click(screen.getByTitle('s2'), { detail: 2 });
  expect([active(), sections()[1]]).toEqual(['s1', ['shop', 's0', 's1', 's2', 's3', 's4']]);
  await click('See 3 more');
  await click('Collapse shop');
  expect(callsOf('setUiState')).toEqual([['sidebar', { collapsedSections: { 'code:project-shop': true } }]]);
  expect(sections()[1]).toEqual(['shop']);
  await click('Expand shop');
  screen.getByRole('button', { name: 'See 3 more' });
  await click('New session');
  expect(sections()[1]).toEqual(['shop', 's0', 's1', 's2', 's3', 's4']);
});

it('keeps the rows under the pointer in place after a prompt, until the user types or the pointer leaves', async () => {
  sessions = several(4);
  await show();
  const list = screen.getByRole('region', { name: 'shop' });
  const change = (id: string, fields: Partial<SessionMeta>) => {
    sessions = sessions.map((each) => (each.id === id ? { ...each, ...fields } : each));
    emit({ type: 'sessionMetasChanged', sessions });
    return sections()[1]!.slice(1);
  };
  const prompt = (id: string) => change(id, { lastUserPromptAt: new Date(3e12 + ++age).toISOString() });
  expect(prompt('s3')).toEqual(['s3', 's0', 's1', 's2']);
  fireEvent.pointerEnter(list);
  expect(prompt('s2')).toEqual(['s3', 's0', 's1', 's2']);
  expect(change('s1', { pinned: true })).toEqual(['s1', 's3', 's0', 's2']);
  expect(change('s1', { archived: true })).toEqual(['s3', 's0', 's2']);
  sessions = [session('new', 'shop', { createdAt: new Date(3e12 + ++age).toISOString() }), ...sessions];
  expect(change('s0', { title: 'renamed' })).toEqual(['new', 's3', 'renamed', 's2']);
  fireEvent.keyDown(document.body, { key: 'a' });
  expect(sections()[1]).toEqual(['shop', 'new', 's2', 's3', 'renamed']);
  expect(prompt('s3')).toEqual(['new', 's2', 's3', 'renamed']);
  // The browser sends only this event if the row under the pointer has disappeared.
  fireEvent(list, new Event('pointerleave'));
  expect(sections()[1]).toEqual(['shop', 's3', 'new', 's2', 'renamed']);
  expect(prompt('s2')).toEqual(['s2', 's3', 'new', 'renamed']);
});

it('keeps the field in which the user renames a session if a newer session takes its place in the list', async () => {
  sessions = several(5);
  await show();
  await click('Rename s4');
  const field = screen.getByRole('textbox', { name: 'Rename session' });
  const newer = session('newer', 'shop', { createdAt: new Date(3e12).toISOString() });
  emit({ type: 'sessionMetasChanged', sessions: [newer, ...sessions] });
  expect([field.isConnected, screen.queryByText(/^See/)]).toEqual([true, null]);
  fireEvent.keyDown(field, { key: 'Escape' });
  expect(sections()[1]).toEqual(['shop', 'newer', 's0', 's1', 's2', 's3']);
  screen.getByText('See 1 more');
});

it('renders only the visible rows of a long archive', async () => {
  sessions = several(1000, 'shop', { archived: true });
  await show();
  expect(screen.getAllByRole('listitem').length).toBeLessThan(50);
});

it('shows no composer until it is certain that there is no session, because typed text could disappear', async () => {
  let answer = (_groups: unknown[]) => {};
  answers.listAllSessionsMetas = () => new Promise((resolve) => (answer = resolve));
  await show();
  expect(composer()).toBeNull();
  await act(async () => answer([]));
  expect(composer()).toBeTruthy();
});

it('opens the session that was last open instead of the first in the list, and loads its conversation', async () => {
  sessions = [session('first'), session('last')];
  answers.requestTabState = () => route(tabState([sessions[1]!], 'last'));
  await show();
  expect(active()).toBe('last');
  expect(callsOf('openSession')).toEqual([['last']]);
  // The main process no longer has an open session.
  emit(tabState([], null));
  expect(active()).toBe('first');
  expect(callsOf('openSession')).toHaveLength(2);
});

it('opens the session of a clicked notification, even if its project was filtered out in another mode', async () => {
  sessions = [session('one'), session('two'), session('other', 'home')];
  answers.requestTabState = () => route(tabState(sessions, 'one'));
  await show();
  expect(active()).toBe('one');
  cleanup();
  useUiStore.getState().setActiveAppMode('design');
  act(() => useSessionUiStore.getState().setActiveProject({ view: 'project', projectId: 'home' }));
  emit({ type: 'navigateToSession', sessionId: 'two', scope: 'code' });
  await show();
  expect(active()).toBe('two');
  expect(callsOf('openSession').at(-1)).toEqual(['two']);
});

it.each([
  ['with sessions', 'other'],
  ['without sessions', undefined],
])('shows a project %s that the user chooses while the open session is being restored', async (_, first) => {
  sessions = [session('one'), ...(first ? [session(first, 'home')] : [])];
  let restore = () => {};
  answers.requestTabState = () => new Promise<void>((resolve) => (restore = resolve));
  await show();
  act(() => useSessionUiStore.getState().setActiveProject({ view: 'project', projectId: 'home' }));
  emit(tabState(sessions, 'one'));
  await act(async () => restore());
  expect([active(), composer() !== null]).toEqual([first, first === undefined]);
});

it('keeps the composer of a project without sessions, whatever happens in other projects', async () => {
  sessions = [session('working')];
  answers.requestTabState = () => route(tabState(sessions, 'working'));
  await show();
  expect(active()).toBe('working');
  act(() => useSessionUiStore.getState().setActiveProject({ view: 'project', projectId: 'home' }));
  expect(composer()).toBeTruthy();
  emit(tabState(sessions, 'working'));
  expect(composer()).toBeTruthy();
});

it('changes the project filter when the user opens or starts a session, except in the archive', async () => {
  const filter = () => useSessionUiStore.getState().activeProject;
  sessions = [session('one'), session('two', 'home'), session('put by', 'home', { archived: true })];
  await show();
  await open('one');
  expect(filter()).toEqual({ view: 'project', projectId: 'shop' });
  await open('put by');
  expect(filter()).toEqual({ view: 'project', projectId: 'shop' });
  expect(active()).toBe('put by');
  await click('New session in Home');
  expect(filter()).toEqual({ view: 'project', projectId: 'home' });
  expect(active()).toBeUndefined();
  expect(composer()).toBeTruthy();
  // Delete the project.
  projects = [projects[0]!];
  await act(() => useProjectStore.getState().loadProjects());
  expect(filter()).toEqual({ view: 'all' });
});

it('waits for the project of an opened session, unless another session is opened in the meantime', async () => {
  let answer = (_projects: Project[]) => {};
  answers.listProjects = () => new Promise((resolve) => (answer = resolve));
  sessions = [session('one'), session('two', 'home')];
  await show();
  await open('two');
  await open('one');
  expect(useSessionUiStore.getState().activeProject).toEqual({ view: 'all' });
  await act(async () => answer(projects));
  expect(useSessionUiStore.getState().activeProject).toEqual({ view: 'project', projectId: 'shop' });
});

it('doesn’t rerender any row for a token', async () => {
  sessions = several(3, 'shop', { status: 'in-progress' });
  const onRender = vi.fn();
  await act(async () => {
    render(
      <Profiler id="code" onRender={onRender}>
        <CodeModeSessionProvider>
          <CodeViewContainer />
        </CodeModeSessionProvider>
      </Profiler>,
    );
  });
  const token: RoutedEvent = { type: 'streamToken', sessionId: 's1', messageId: 'm', token: 'Hi' };
  emit({ type: 'streamStart', sessionId: 's1' }, token);
  onRender.mockClear();
  emit(token, token);
  expect(onRender).not.toHaveBeenCalled();
});

it('says that a new conversation is starting until there is something to show', async () => {
  sessions = [session('new'), session('known', 'shop', { acpSessionId: 'a' })];
  await show();
  const isStarting = () => screen.queryByText('Starting conversation…') !== null;
  const sent = () => act(() => void store.getState().addUserMessage('new', 'Hello'));
  emit({
    type: 'loadMessages',
    sessionId: 'new',
    messages: [],
    context: { permissionMode: 'default', modelHistory: [] },
  });
  sent();
  expect(isStarting()).toBe(true);
  expect(screen.getByText('Hello')).toBeTruthy();
  // The user can already type the next prompt.
  expect(screen.getByRole('textbox')).toBeTruthy();
  emit({ type: 'error', sessionId: 'new', text: 'No room' });
  expect(isStarting()).toBe(false);
  expect(screen.getByText(/No room/)).toBeTruthy();
  // The workspace is still being prepared, even though the user has stopped the prompt.
  emit({ type: 'sessionStartupProgress', sessionId: 'new', state: 'starting' });
  expect(isStarting()).toBe(false);
  sent();
  expect(isStarting()).toBe(true);
  emit(
    { type: 'streamStart', sessionId: 'new' },
    { type: 'streamToken', sessionId: 'new', messageId: 'm', token: 'Hi' },
  );
  expect(isStarting()).toBe(false);
});

async function chooseToDelete(projectId: string): Promise<void> {
  const menu = screen.getByRole('button', { name: `Project options for ${projectId}` });
  await act(async () => void fireEvent.keyDown(menu, { key: 'Enter' }));
  await act(async () => screen.getByRole('menuitem', { name: 'Delete project' }).click());
  // It opens after the menu has closed.
  await screen.findByRole('dialog');
}

it('deletes a project with its sessions, and shows the first remaining session', async () => {
  let fail = true;
  answers.deleteProject = (id: string) => {
    if (fail) throw new Error('busy');
    projects = projects.filter((each) => each.id !== id);
    route({ type: 'sessionMetasChanged', sessions: sessions.filter(({ projectId }) => projectId !== id) });
  };
  vi.spyOn(console, 'error').mockImplementation(() => {});
  answers.checkDirtyWorktrees = (ids: string[]) =>
    ids.map((sessionId) => ({ sessionId, dirtyFiles: 3, unpushedCommits: 0, hasUpstream: true }));
  const inWorktree = { isWorktree: true, cwd: '/worktrees/one' };
  sessions = [session('one', 'shop', inWorktree), session('two', 'home', inWorktree)];
  await show();
  await open('one');
  await chooseToDelete('shop');
  const confirm = () => act(async () => screen.getByRole('button', { name: 'Delete project' }).click());
  // The dialog opens only after the menu has closed.
  await screen.findByText('Deleting this project will destroy 3 uncommitted files.');
  await confirm();
  expect(screen.getByRole('dialog')).toBeTruthy();
  expect(active()).toBe('one');
  fail = false;
  await confirm();
  expect(screen.queryByRole('dialog')).toBeNull();
  expect(useSessionUiStore.getState().activeProject).toEqual({ view: 'all' });
  expect(active()).toBe('two');
  expect(callsOf('openSession').at(-1)![0]).toBe('two');
});

it('keeps the composer of a new session that the user begins while a project is being deleted', async () => {
  let finish = () => {};
  answers.deleteProject = () => new Promise<void>((resolve) => (finish = resolve));
  sessions = [session('one'), session('two', 'home')];
  await show();
  await open('one');
  await chooseToDelete('shop');
  await click('Delete project');
  await act(async () => void fireEvent.keyDown(screen.getByRole('dialog'), { key: 'Escape' }));
  await click('New session');
  projects = projects.filter(({ id }) => id !== 'shop');
  emit({ type: 'sessionMetasChanged', sessions: [sessions[1]!] });
  await act(async () => finish());
  expect([active(), composer() !== null]).toEqual([undefined, true]);
});

describe('the composer of a new session', () => {
  const chosen = () => screen.getByRole('button', { name: /^Project: / }).textContent;
  const choose = async (name: string) => {
    fireEvent.keyDown(screen.getByRole('button', { name: /^Project: / }), { key: 'Enter' });
    await act(async () => screen.getByRole('menuitem', { name: new RegExp(`^${name}`) }).click());
  };
  beforeEach(() => {
    projects.push(project('tools'));
    sessions = [session('one'), session('two', 'tools'), session('three', 'home')];
    answers.requestTabState = () => route(tabState(sessions, 'two'));
  });

  it('stays in the chosen project if the one that the lists show is deleted', async () => {
    answers.deleteProject = (id: string) => void (projects = projects.filter((each) => each.id !== id));
    await show();
    await open('one');
    await click('New session');
    await choose('Home');
    await chooseToDelete('shop');
    await click('Delete project');
    expect([useSessionUiStore.getState().activeProject, chosen()]).toEqual([{ view: 'all' }, 'Home']);
  });

  it('opens in the project whose button was clicked, even if the user chose another one before', async () => {
    await show();
    await click('New session in shop');
    await choose('Home');
    expect(chosen()).toBe('Home');
    await click('New session in shop');
    expect(chosen()).toBe('shop');
    await click('New session in Home');
    expect(chosen()).toBe('Home');
  });

  it('opens in a project that the user creates again, because that may only now have received its folder', async () => {
    answers.createProject = () => projects[0];
    await show();
    await open('one');
    await click('New project');
    fireEvent.change(screen.getByRole('textbox', { name: 'Project name' }), { target: { value: 'shop' } });
    await click('Create project');
    expect(chosen()).toBe('shop');
  });

  it('opens in the project of the session on screen, however that was opened', async () => {
    await show();
    // This session was still open after a restart.
    await click('New session');
    expect(chosen()).toBe('tools');
    await open('one');
    await click('New session');
    expect(chosen()).toBe('shop');
    await choose('tools');
    await click('New session');
    expect(chosen()).toBe('tools');
    act(() => newSessionDraft(store, 'tools').write('half a pro'));
    emit({ type: 'navigateToSession', sessionId: 'three', scope: 'code' });
    await click('New session');
    expect(chosen()).toBe('Home');
  });
});
