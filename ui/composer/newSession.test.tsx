// What the composer of a new code session shows about its project's folder, and what it passes on with the prompt.
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { $getRoot, $getSelection, getNearestEditorFromDOMNode, KEY_ENTER_COMMAND } from 'lexical';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { CreateSessionInput } from '@/bridge/operations';
import type { PathTrustInfo } from '@/shared/acp/results';
import type { BranchesInfo } from '@/shared/types/git';
import type { Project } from '@/shared/types/project';
import { invalidateRepoCache } from '@/ui/components/workspace/invalidateRepoCache';
import { queryClient } from '@/ui/foundation/queryClient';
import { CodeModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { useCodeSessionStore as store } from '@/ui/foundation/session/sessionStore';
import { newSessionDraft, stubBridge } from '@/ui/foundation/session/testing/testSession';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { showToast } from '@/ui/foundation/toast';
import { startSession } from '@/ui/views/sessions/composeSubmit';
import { EmptyStateComposer } from './EmptyStateComposer';

vi.mock('@/ui/foundation/toast');

const projects = ['shop', 'tools', 'notes'].map((id) => ({ id, name: id, folderPath: `/${id}` }) as Project);
const blocked: PathTrustInfo = { trusted: false, blocked: ['skills', 'project_config'], decisionSource: null };

const INITIAL = store.getState();
let branches: BranchesInfo;
let answers: Parameters<typeof stubBridge>[0];
let calls: ReturnType<typeof stubBridge>;
let submitted: CreateSessionInput[];

beforeEach(() => {
  vi.clearAllMocks();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  useProjectStore.setState({ projects });
  // Changing the filter resets the project that the previous test chose.
  for (const projectId of ['tools', 'shop'])
    useSessionUiStore.setState({ activeProject: { view: 'project', projectId } });
  branches = {
    current: 'main',
    detached: false,
    branches: ['main', 'fix', 'other'],
    upstreamByBranch: { main: 'origin/main' },
    driftByBranch: {},
    remoteBranches: ['origin/main'],
  };
  submitted = [];
  answers = {
    getConfig: () => ({}),
    getUiState: () => ({ codeAutoModelTooltipDismissed: true }),
    prewarmCommandDiscovery: () => ({ cwd: null }),
    gitRepoInfo: (cwd: string) => ({ isRepo: cwd !== '/notes', branch: '' }),
    gitBranches: () => branches,
    checkProjectTrust: () => ({ trusted: true, blocked: [], decisionSource: null }),
    createAndOpenSession(input: CreateSessionInput) {
      submitted.push(input);
      return { id: `session-${submitted.length}`, ...input };
    },
  };
  calls = stubBridge(answers);
});
afterEach(() => {
  for (const id of Object.keys(store.getState().sessions)) store.getState().discardDraft(id);
  cleanup();
  store.setState(INITIAL, true);
  queryClient.clear();
});

const show = () =>
  act(async () => {
    render(
      <CodeModeSessionProvider>
        <EmptyStateComposer mode="code" onSubmit={startSession} />
      </CodeModeSessionProvider>,
    );
  });
const pick = async (menu: RegExp, row: string) => {
  fireEvent.keyDown(screen.getByRole('button', { name: menu }), { key: 'Enter' });
  await act(async () => void fireEvent.click(await screen.findByRole('menuitem', { name: new RegExp(`^${row}`) })));
};
const shownBranch = (name: string) => screen.findByRole('button', { name: `Branch: ${name}` });
const send = async (projectId: string) => {
  act(() => newSessionDraft(store, projectId).write('Fix it'));
  await act(async () => void fireEvent.click(screen.getByLabelText('Send message')));
  const { isWorktree, baseRef } = submitted.at(-1)!;
  return { isWorktree, baseRef };
};
const checkOut = (current: string) =>
  act(async () => {
    branches = { ...branches, current };
    invalidateRepoCache(queryClient, '/shop');
  });

it('starts from what is checked out until the user picks a branch, which applies to that project only', async () => {
  await show();
  await shownBranch('main');
  expect(await send('shop')).toEqual({ isWorktree: true, baseRef: 'main' });
  await checkOut('other');
  await shownBranch('other');
  await pick(/^Branch/, 'fix');
  fireEvent.click(screen.getByLabelText('Use worktree'));
  await checkOut('main');
  expect(await send('shop')).toEqual({ isWorktree: false, baseRef: 'fix' });

  await pick(/^Project/, 'tools');
  await shownBranch('main');
  // Without a worktree, whatever is checked out must stay, even if this page doesn't know it yet.
  expect(await send('tools')).toEqual({ isWorktree: false, baseRef: 'HEAD' });
  await pick(/^Project/, 'shop');
  await shownBranch('main');
});

it('keeps choices with their draft, and carries them to another project while the draft is empty', async () => {
  const worktree = () => screen.getByLabelText<HTMLInputElement>('Use worktree');
  await show();
  await shownBranch('main');
  await pick(/^Branch/, 'fix');
  fireEvent.click(worktree());
  await pick(/^Project/, 'tools');
  await shownBranch('main');
  expect(worktree().checked).toBe(false);
  act(() => newSessionDraft(store, 'tools').write('Fix it'));
  await pick(/^Branch/, 'other');
  await pick(/^Project/, 'shop');
  await shownBranch('main');
  expect(worktree().checked).toBe(true);
  cleanup();
  await show();
  await pick(/^Project/, 'tools');
  await shownBranch('other');
  expect(worktree().checked).toBe(false);
});

it('does not apply the choices of a returned draft, or of a deleted project, to other text', async () => {
  const drafts = ['shop', 'tools'].map((id) => newSessionDraft(store, id));
  const { choose } = store.getState();
  const choices = { permissionMode: 'yolo', isWorktree: false, branch: 'fix' } as const;
  for (const { id, write } of drafts) {
    write(`For ${id}`);
    if (id !== drafts[0]!.id) choose(id, choices);
  }
  await show();
  await act(async () => useProjectStore.setState({ projects: [projects[0]!], loaded: true }));
  expect(drafts[0]!.read()).toBe(`For ${drafts[0]!.id}`);
  await act(async () => void fireEvent.click(screen.getByLabelText('Send message')));
  expect(submitted).toMatchObject([{ permissionMode: 'default', isWorktree: true, baseRef: 'main' }]);

  // The deleted project's draft waits in Home with its choices, except for the branch.
  expect(store.getState().sessions[newSessionDraft(store, 'home').id]).toMatchObject({
    draft: `For ${drafts[1]!.id}`,
    choices: { ...choices, branch: undefined },
  });
});

it('restores a prompt with its branch if no session was created, even if the user switched projects', async () => {
  let fail = (_error: Error) => {};
  answers!.createAndOpenSession = () => new Promise((_resolve, reject) => (fail = reject));
  await show();
  await shownBranch('main');
  await pick(/^Branch/, 'fix');
  act(() => newSessionDraft(store, 'shop').write('Fix it'));
  await act(async () => void fireEvent.click(screen.getByLabelText('Send message')));
  await pick(/^Project/, 'tools');
  await shownBranch('main');
  await pick(/^Project/, 'shop');
  await act(async () => fail(new Error('The disk is full.')));
  await shownBranch('fix');
});

it('hides branch and worktree without a repository, but requests a worktree in case a repository appears', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] });
  let isRepo = false;
  answers!.gitRepoInfo = () => ({ isRepo, branch: 'main' });
  await show();
  expect(screen.queryByLabelText('Use worktree')).toBeNull();
  expect(await send('shop')).toEqual({ isWorktree: true, baseRef: 'HEAD' });
  isRepo = true;
  await act(() => vi.advanceTimersByTimeAsync(3000));
  vi.useRealTimers();
  await shownBranch('main');
});

it("says why there will be no worktree if git can't open the repository, and requests none", async () => {
  answers!.gitRepoInfo = () => ({ isRepo: false, branch: '', prefix: '', problem: 'Dubious ownership' });
  await show();
  await screen.findByText('No worktree: Dubious ownership');
  store.getState().choose(newSessionDraft(store, 'shop').id, { branch: 'fix' });
  expect(await send('shop')).toEqual({ isWorktree: false, baseRef: undefined });
});

it('looks at the repository again if a session could not start', async () => {
  answers!.createAndOpenSession = () => Promise.reject(new Error('Git is not installed'));
  await show();
  await shownBranch('main');
  answers!.gitRepoInfo = () => ({ isRepo: false, branch: '', prefix: '', problem: 'Git is not installed' });
  act(() => newSessionDraft(store, 'shop').write('Fix it'));
  await act(async () => void fireEvent.click(screen.getByLabelText('Send message')));
  await screen.findByText('No worktree: Git is not installed');
});

it('gives file paths relative to the folder in which the agent will work in a larger repository', async () => {
  answers!.gitRepoInfo = () => ({ isRepo: true, branch: 'main', prefix: 'packages/shop/' });
  answers!.getPathForFile = () => '/shop/notes.txt';
  answers!.searchFiles = () => ['src/cart.ts'];
  await show();
  const field = screen.getByRole('textbox');
  const dataTransfer = { files: [new File(['Hi'], 'notes.txt')], types: ['Files'] };
  await act(async () => void fireEvent.drop(field, { dataTransfer }));
  await screen.findByRole('button', { name: 'Open file notes.txt' });
  await act(async () => getNearestEditorFromDOMNode(field)!.update(() => $getSelection()!.insertText('@')));
  await act(async () => void fireEvent.click(await screen.findByRole('option')));
  const text = () => newSessionDraft(store, 'shop').read();
  expect(text()).toBe('packages/shop/notes.txt packages/shop/src/cart.ts ');
  await act(async () => void fireEvent.click(screen.getByLabelText('Use worktree')));
  expect(text()).toBe('notes.txt src/cart.ts ');
});

it('mentions a file by its absolute path if the worktree will lack it, also if a worktree is chosen later', async () => {
  answers!.gitRepoInfo = () => ({ isRepo: true, branch: 'main', prefix: 'packages/shop/' });
  answers!.gitLacksFile = (_cwd: string, ref: string, file: string) => ref === 'main' && file === 'plan.md';
  answers!.getPathForFile = () => '/shop/plan.md';
  answers!.searchFiles = () => ['cart.ts'];
  await show();
  const worktree = screen.getByLabelText('Use worktree');
  await act(async () => void fireEvent.click(worktree));
  const field = screen.getByRole('textbox');
  const dataTransfer = { files: [new File(['Hi'], 'plan.md')], types: ['Files'] };
  await act(async () => void fireEvent.drop(field, { dataTransfer }));
  await screen.findByRole('button', { name: 'Open file plan.md' });
  await act(async () => getNearestEditorFromDOMNode(field)!.update(() => $getSelection()!.insertText('@')));
  await act(async () => void fireEvent.click(await screen.findByRole('option')));
  const text = () => newSessionDraft(store, 'shop').read();
  expect(text()).toBe('plan.md cart.ts ');
  await act(async () => void fireEvent.click(worktree));
  await vi.waitFor(() => expect(text()).toBe('/shop/plan.md packages/shop/cart.ts '));
  await pick(/^Branch/, 'fix');
  await vi.waitFor(() => expect(text()).toBe('packages/shop/plan.md packages/shop/cart.ts '));
});

it('mentions files on disk where they were dropped, beside a picture, and attaches data that only the page has', async () => {
  answers!.getPathForFile = ({ name }: File) => (name === 'memory.txt' ? '' : `/${name}`);
  answers!.stageFileAttachment = (_bytes: Uint8Array, path: string) => ({ path, content: 'Hi' });
  answers!.stageImageAttachment = () => ({ blobId: 'a', mimeType: 'image/png' });
  await show();
  const { write, read } = newSessionDraft(store, 'shop');
  act(() => write('Compare with this'));
  const field = screen.getByRole('textbox');
  const select = () => void $getRoot().getAllTextNodes()[0]!.select(7, 7);
  await act(async () => getNearestEditorFromDOMNode(field)!.update(select));
  const files = ['memory.txt', 'a.txt', 'a.png', 'b.txt'].map((name) => new File(['Hi'], name));
  await act(async () => void fireEvent.drop(field, { dataTransfer: { files, types: ['Files'] } }));
  await expect.poll(read).toBe('Compare /a.txt ⟦Image 1⟧ /b.txt with this');
  expect(field.textContent).toBe('Compare a.txt Image #1 b.txt with thismemory.txt');
});

it('leaves the caret after several files that it has mentioned', async () => {
  answers!.getPathForFile = ({ name }: File) => `/${name}`;
  await show();
  const field = screen.getByRole('textbox');
  const files = ['a.txt', 'b.txt', 'c.txt'].map((name) => new File(['Hi'], name));
  await act(async () => void fireEvent.drop(field, { dataTransfer: { files, types: ['Files'] } }));
  const { read } = newSessionDraft(store, 'shop');
  await expect.poll(read).toBe('/a.txt /b.txt /c.txt ');
  await act(async () => getNearestEditorFromDOMNode(field)!.update(() => $getSelection()!.insertText('explain')));
  expect(read()).toBe('/a.txt /b.txt /c.txt explain');
});

it('mentions a file where the user has dropped it, not inside a later word, and leaves the focus where it is', async () => {
  let findPath: ((path: string) => void) | undefined;
  answers!.getPathForFile = () => new Promise((resolve) => (findPath = resolve));
  await show();
  const { write, read } = newSessionDraft(store, 'shop');
  act(() => write('Look'));
  const field = screen.getByRole('textbox');
  const dataTransfer = { files: [new File(['Hi'], 'notes.txt')], types: ['Files'] };
  await act(async () => void fireEvent.drop(field, { dataTransfer }));
  await act(async () => getNearestEditorFromDOMNode(field)!.update(() => $getRoot().selectEnd().insertText(' at th')));
  const elsewhere = screen.getByLabelText('Use worktree');
  field.tabIndex = 0;
  elsewhere.focus();
  await act(async () => findPath!('/notes.txt'));
  expect(read()).toBe('Look /notes.txt at th');
  expect(document.activeElement).toBe(elsewhere);
});

it('attaches files to the prompt they were dropped on, and sends no other prompt, if the project changes', async () => {
  const finish: (() => void)[] = [];
  answers!.stageImageAttachment = () =>
    new Promise((resolve) => finish.push(() => resolve({ blobId: 'a', mimeType: 'image/png' })));
  await show();
  const drafts = ['shop', 'tools'].map((id) => newSessionDraft(store, id));
  act(() => drafts.forEach(({ id, write }) => write(`For ${id}`)));
  const field = screen.getByRole('textbox');
  const dropAndPressEnter = async (...names: string[]) => {
    const files = names.map((name) => new File([name], name));
    await act(async () => void fireEvent.drop(field, { dataTransfer: { files, types: ['Files'] } }));
    const enter = new KeyboardEvent('keydown', { key: 'Enter' });
    await act(async () => void getNearestEditorFromDOMNode(field)!.dispatchCommand(KEY_ENTER_COMMAND, enter));
  };
  const finishNext = async () => {
    await expect.poll(() => finish.length).toBe(1);
    await act(async () => finish.pop()!());
  };
  let findPath: ((path: string) => void) | undefined;
  answers!.getPathForFile = () => new Promise<string>((resolve) => (findPath = resolve));
  answers!.stageFileAttachment = () => ({ path: 'notes.txt', content: '' });
  await dropAndPressEnter('notes.txt', 'a.png', 'b.png');
  await expect.poll(() => findPath).toBeDefined();
  await pick(/^Project/, 'tools');
  await act(async () => findPath!('/shop/notes.txt'));
  await finishNext();
  await finishNext();
  await expect.poll(() => drafts.map(({ id }) => store.getState().sessions[id]!.attachments.length)).toEqual([3, 0]);
  expect(drafts.map(({ read }) => read())).toEqual(['For new:code:shop ⟦Image 1⟧ ⟦Image 2⟧ ', 'For new:code:tools']);
  expect(submitted).toEqual([]);

  await dropAndPressEnter('c.png');
  await finishNext();
  await expect.poll(() => submitted.length).toBe(1);
});

it('starts from the checked-out commit if the branches are not known', async () => {
  answers!.gitBranches = () => Promise.reject(new Error('Too slow'));
  await show();
  await shownBranch('HEAD');
  expect(await send('shop')).toEqual({ isWorktree: true, baseRef: 'HEAD' });
});

it('starts from the branch of a stored draft, even if it is sent before git has answered', async () => {
  answers!.gitRepoInfo = () => new Promise(() => {});
  const { id, write } = newSessionDraft(store, 'shop');
  write('Fix it');
  store.getState().choose(id, { branch: 'fix' });
  await show();
  expect(await send('shop')).toEqual({ isWorktree: true, baseRef: 'fix' });
});

it('starts with the settings for code sessions', async () => {
  const chosen = { defaultModel: 'maker/own', defaultPermissionMode: 'auto' };
  answers!.getConfig = () => ({ preferences: { code: chosen, chat: { defaultModel: 'maker/other' } } });
  await show();
  await send('shop');
  expect(submitted).toMatchObject([{ model: chosen.defaultModel, permissionMode: chosen.defaultPermissionMode }]);
});

it('offers remote sessions while a remote workspace is selected in the settings', async () => {
  const workspace = { workspaceId: 'harbour' };
  answers!.getConfig = () => ({ preferences: { remoteWorkspace: workspace } });
  await show();
  const environment = async () => (await send('shop'), submitted.at(-1)!.environment);
  expect(await environment()).toEqual({ kind: 'local' });
  await act(async () => void fireEvent.click(screen.getByRole('button', { name: 'Remote' })));
  expect(await environment()).toEqual({ kind: 'remote', ...workspace });
  cleanup();
  answers!.getConfig = () => ({ preferences: { remoteWorkspace: null } });
  await show();
  expect(screen.queryByRole('button', { name: 'Remote' })).toBeNull();
  expect(await environment()).toEqual({ kind: 'local' });
});

it('sends a remote agent no file that only this computer has, and keeps the prompt', async () => {
  answers!.getConfig = () => ({ preferences: { remoteWorkspace: { workspaceId: 'harbour' } } });
  const report = { path: '/blobs/1', name: 'report.pdf', blobId: '1' };
  answers!.stageFileAttachment = () => report;
  answers!.getPathForFile = () => '/home/me/outside.txt';
  await show();
  const field = screen.getByRole('textbox');
  const drop = async (name: string) => {
    const dataTransfer = { files: [new File(['x'], name)], types: ['Files'] };
    await act(async () => void fireEvent.drop(field, { dataTransfer }));
  };
  const choose = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));
  const refusals = () => vi.mocked(showToast).mock.calls.map(([, text]) => text.split(':')[0]);
  const { id, write } = newSessionDraft(store, 'shop');
  const draft = () => store.getState().sessions[id]!;

  await drop('outside.txt');
  const mention = await screen.findByRole('button', { name: 'Open file outside.txt' });
  await choose('Remote');
  await choose('Send message');
  expect(refusals()).toEqual(['Could not send outside.txt']);
  await drop('report.pdf');
  await expect.poll(refusals).toHaveLength(2);
  expect(refusals()[1]).toBe('Could not attach report.pdf');
  expect([mention.isConnected, draft().attachments, submitted]).toEqual([true, [], []]);

  act(() => {
    write('Read this');
    store.getState().addAttachment(id, report);
  });
  await choose('Send message');
  expect(refusals()[2]).toBe('Could not send report.pdf');
  expect([draft().draft, draft().attachments, submitted]).toEqual(['Read this', [report], []]);
  await choose('Local');
  await choose('Send message');
  expect(calls.filter(([name]) => name === 'send')).toMatchObject([
    ['send', { text: 'Read this', attachments: [report] }, {}, 'session-1'],
  ]);
});

it('warns about a project until the agent trusts it', async () => {
  answers!.checkProjectTrust = () => blocked;
  answers!.trustProject = () => Promise.reject(new Error('The agent is gone.'));
  await show();
  const warning = await screen.findByText(
    "This project isn't trusted. While untrusted, project-specific skills won't load and project config won't be applied.",
  );
  const trust = () => act(async () => void fireEvent.click(screen.getByRole('button', { name: 'Trust shop' })));
  await trust();
  expect(vi.mocked(showToast).mock.calls).toEqual([['error', expect.stringContaining('The agent is gone.')]]);
  expect(warning.isConnected).toBe(true);
  answers!.trustProject = () => ({ ...blocked, trusted: true });
  await trust();
  await expect.poll(() => warning.isConnected).toBe(false);
});

it('announces the auto model once, and not while the user is typing', async () => {
  answers!.getUiState = () => ({});
  await show();
  const announcement = () => screen.queryByRole('button', { name: 'Got it' });
  expect(announcement()).toBeTruthy();
  act(() => newSessionDraft(store, 'shop').write('Fix it'));
  expect(announcement()).toBeNull();
  act(() => newSessionDraft(store, 'shop').write(''));
  await act(async () => void fireEvent.click(announcement()!));
  cleanup();
  await show();
  expect(announcement()).toBeNull();
  expect(calls.filter(([name]) => name === 'setUiState')).toEqual([
    ['setUiState', 'codeAutoModelTooltipDismissed', true],
  ]);
});
