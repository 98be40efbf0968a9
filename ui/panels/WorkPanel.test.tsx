import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi, type Mock } from 'vitest';
import type { DirEntry } from '@/shared/types/files';
import { browserViewId } from '@/shared/types/browserViews';
import type { SessionMeta } from '@/shared/types/session';
import { terminalPtyKey } from '@/shared/utils/ptyKeys';
import { fsKeys } from '@/ui/components/workspace/queryKeys';
import { useWorkPanelExplorerStore } from '@/ui/foundation/panel/explorerStore';
import { openDirInWorkPanel, openUrlInWorkPanel } from '@/ui/foundation/panel/openInWorkPanel';
import { createWorkPanelStore, type WorkPanelStore } from '@/ui/foundation/panel/workPanelStore';
import { WorkPanelStoreContext } from '@/ui/foundation/panel/workPanelStores';
import type { WorkTabInstance } from '@/ui/foundation/panel/workTabs';
import { ModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { stubBridge, testSession } from '@/ui/foundation/session/testing/testSession';
import { workTabEmptyMessage } from './tabs/tabKinds';
import { WorkPanel } from './WorkPanel';

// These components have their own tests.
vi.mock('./browser/BrowserPanel', () => ({ BrowserPanel: ({ tab }: { tab: WorkTabInstance }) => <p>{tab.url}</p> }));
vi.mock('./changes/ChangesView', () => ({
  ChangesView: ({ active }: { active: boolean }) => <p>{active ? 'All changes' : 'Resting'}</p>,
}));
vi.mock('./changes/ChangesPanelList', () => ({ ChangesPanelList: () => <p>List of changes</p> }));
vi.mock('./terminal/TerminalTab', () => ({
  TerminalTab: ({ picked }: { picked?: object }) => <p>{picked ? 'A shell' : 'A shell without the focus'}</p>,
}));
vi.mock('./viewer/FileTab', () => ({ FileTab: ({ filePath }: { filePath: string }) => <input name={filePath} /> }));

const entry = (path: string, type: DirEntry['type'] = 'file'): DirEntry => ({
  path,
  name: path.split('/').at(-1)!,
  type,
  size: 0,
});
const FOLDERS: Record<string, DirEntry[]> = {
  '': [entry('A', 'dir'), entry('b', 'dir'), entry('a.txt'), entry('B.md')],
  b: Array.from({ length: 5000 }, (_, index) => entry(`b/${index}.ts`)),
};

let test: ReturnType<typeof testSession>;
let store: WorkPanelStore;
let queries: QueryClient;
let pickFiles: Mock<(defaultPath?: string) => Promise<string[]>>;
let answerIsRepo: (isRepo: boolean) => void;
let terminalClose: Mock<(sessionId: string, ptyKey: string) => void>;
let browserClose: Mock<(viewId: string) => void>;
beforeEach(() => {
  const isRepo = new Promise<boolean>((resolve) => {
    answerIsRepo = resolve;
  });
  queries = new QueryClient();
  pickFiles = vi.fn(async () => []);
  terminalClose = vi.fn();
  browserClose = vi.fn();
  stubBridge({
    terminalClose,
    browserClose,
    getUiState: () => ({}),
    gitStatus: () => [],
    gitRepoInfo: async () => ({ isRepo: await isRepo, branch: 'main' }),
    fsListDir: (dirPath = '') => FOLDERS[dirPath] ?? [],
    pickFiles,
  });
  test = testSession();
  test.actions.setActiveSession(test.id);
  store = createWorkPanelStore({
    initiallyCollapsed: false,
    previewFileTabs: true,
    changesTab: true,
    availableInstanceKinds: ['terminal', 'browser'],
  });
});
afterEach(cleanup);

function show(environment: 'local' | 'remote' = 'local') {
  const session = { id: test.id, projectId: 'p', cwd: '/work', environment: { kind: environment } } as SessionMeta;
  return render(
    <QueryClientProvider client={queries}>
      <ModeSessionProvider value={{ store: test.store, scope: 'code' }}>
        <WorkPanelStoreContext value={store}>
          <WorkPanel session={session} sessionId={test.id} storageKeyPrefix="test" />
        </WorkPanelStoreContext>
      </ModeSessionProvider>
    </QueryClientProvider>,
  );
}
const button = (name: string | RegExp) => screen.getByRole('button', { name });
const strip = () => screen.queryAllByRole('tab').map((tab) => tab.textContent);

it('starts with the Changes tab as soon as a repository is found', async () => {
  show();
  expect(screen.queryByText(/No tabs open/)).toBeNull();
  await act(async () => answerIsRepo(true));
  await screen.findByText('All changes');
  expect(strip()).toEqual(['Changes']);
  // While the panel is collapsed, the tab reads no changes.
  fireEvent.click(button('Collapse work panel'));
  screen.getByText('Resting');
  fireEvent.click(button('Close Changes'));
  screen.getByText('No tabs open. Use Files to pick one, or the + menu for a terminal or browser.');
});

it('shows no files for a remote session', async () => {
  store.getState().openFileTab(test.id, 'a.txt', 'pinned');
  show('remote');
  await waitFor(() => expect(store.getState().getTabs(test.id).seeded).toBe(true));
  screen.getByText('No tabs open.');
  expect([strip(), screen.queryByRole('button', { name: 'Files' })]).toEqual([[], null]);
});

it('suggests only tabs that the user can open', () => {
  expect(workTabEmptyMessage(true, ['terminal', 'remote-terminal', 'browser'])).toBe(
    'No tabs open. Use Files to pick one, or the + menu for a terminal or browser.',
  );
});

it("keeps the content of hidden tabs, but not that of another session's tabs", () => {
  const { openFileTab } = store.getState();
  for (const path of ['a.txt', 'b.txt']) openFileTab(test.id, path, 'pinned');
  openFileTab('other', 'a.txt', 'pinned');
  const { container } = show();
  const field = () => container.querySelector<HTMLInputElement>('[name="a.txt"]');
  const first = field()!;
  fireEvent.click(screen.getByRole('tab', { name: 'a.txt' }));
  expect(field()).toBe(first);
  act(() => test.actions.setActiveSession('other'));
  expect(field()).not.toBe(first);
});

it('opens files from the tree, and renders only the visible part of it', async () => {
  show();
  fireEvent.click(button('Files'));
  const drawer = await screen.findByRole('dialog', { name: 'Files' });
  const rows = () => [...drawer.querySelectorAll('[data-row]')].map((row) => row.textContent);
  await waitFor(() => expect(rows()).toEqual(['A', 'b', 'a.txt', 'B.md']));
  fireEvent.click(within(drawer).getByRole('button', { name: 'a.txt' }));
  const viewer = document.querySelector('input');
  fireEvent.click(within(drawer).getByRole('button', { name: 'B.md' }));
  expect([strip(), document.querySelector('input') === viewer, viewer?.name]).toEqual([['B.md'], true, 'B.md']);
  fireEvent.doubleClick(within(drawer).getByRole('button', { name: 'B.md' }));
  fireEvent.click(within(drawer).getByRole('button', { name: 'a.txt' }));
  expect(strip()).toEqual(['B.md', 'a.txt']);

  fireEvent.click(within(drawer).getByRole('button', { name: 'b' }));
  await waitFor(() => expect(rows()).toContain('0.ts'));
  expect(rows().length).toBeLessThan(200);
  fireEvent.pointerDown(drawer);
  expect(screen.queryByRole('dialog')).not.toBeNull();
  fireEvent.pointerDown(document.body);
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
});

it('lists the changed files beside the Changes tab, until a folder is shown', async () => {
  show();
  await act(async () => answerIsRepo(true));
  await screen.findByText('All changes');
  fireEvent.click(button('Files'));
  await screen.findByText('List of changes');
  fireEvent.click(button(/^Pin files/));
  expect([screen.queryByRole('dialog'), screen.getAllByText('List of changes').length]).toEqual([null, 1]);
  act(() => openDirInWorkPanel(store.getState(), test.id, 'A'));
  await waitFor(() => expect(screen.getByRole('button', { name: 'A' }).getAttribute('aria-current')).toBe('true'));
  expect(useWorkPanelExplorerStore.getState().selectedFileKind[test.id]).toBe('dir');
});

it('keeps the active tab in view when its page gets a title, unless the user has scrolled to other tabs', () => {
  openUrlInWorkPanel(store.getState(), test.id, 'https://example.com/');
  show();
  const tab = screen.getByRole('tab').parentElement!;
  let left = 200;
  const layout = vi.spyOn(Element.prototype, 'getBoundingClientRect').mockImplementation(function (this: Element) {
    return this === tab ? new DOMRect(left, 0, 160, 28) : new DOMRect(0, 0, 300, 28);
  });
  const scrolled = vi.spyOn(Element.prototype, 'scrollIntoView').mockReturnValue();
  const setTitle = (title: string) =>
    act(() => store.getState().setBrowserTitle(test.id, store.getState().getTabs(test.id).activeTabId, title));
  setTitle('The shop');
  expect(scrolled.mock.contexts).toEqual([tab]);
  left = 400;
  setTitle('The shop (1)');
  expect(scrolled.mock.contexts).toEqual([tab]);
  scrolled.mockRestore();
  layout.mockRestore();
});

it('scrolls the tree to the selected file, but not again when a new file appears above it', async () => {
  store.getState().openFileTab(test.id, 'B.md', 'pinned');
  show();
  const scrolled = vi.spyOn(Element.prototype, 'scrollIntoView');
  fireEvent.click(button('Files'));
  const row = await screen.findByRole('button', { name: 'B.md' });
  const place = row.style.top;
  expect(scrolled.mock.contexts).toEqual([row]);
  const listing = queries.getQueryData<DirEntry[]>(fsKeys.listDir('/work'))!;
  act(() => void queries.setQueryData(fsKeys.listDir('/work'), [entry('a', 'dir'), ...listing]));
  await waitFor(() => expect(row.style.top).not.toBe(place));
  expect(scrolled.mock.contexts).toEqual([row]);
});

it('lists the files that the agent has created, and opens any other file with a single dialog', async () => {
  for (const name of ['one.md', 'two.md', 'two.md', 'Three.pdf'])
    test.emit({ type: 'artifact', artifact: { uri: `file:///work/${name}`, name } });
  test.emit({ type: 'artifact', artifact: { uri: 'https://example.com/x', name: 'x' } });
  show();
  const openMenu = () => fireEvent.keyDown(button('Open new tab'), { key: 'Enter' });
  const items = () => screen.getAllByRole('menuitem').map((item) => item.textContent);
  openMenu();
  screen.getByText('Recent');
  expect(items()).toEqual(['Three.pdf', 'two.md', 'one.md', 'Changes', 'Terminal', 'Browser', 'Browse files…']);
  fireEvent.change(screen.getByPlaceholderText('Search'), { target: { value: ' THREE ' } });
  expect(items()).toEqual(['Three.pdf', 'Changes', 'Terminal', 'Browser', 'Browse files…']);
  fireEvent.change(screen.getByPlaceholderText('Search'), { target: { value: 'four' } });
  screen.getByText('No files match');

  let choose = (_paths: string[]) => {};
  pickFiles.mockImplementation(() => {
    // The dialog returns the focus to where it was, which must not be an entry of the closed menu.
    expect(document.activeElement).toBe(button('Open new tab'));
    return new Promise((resolve) => (choose = resolve));
  });
  const browse = async () => {
    fireEvent.click(screen.getByText('Browse files…'));
    await waitFor(() => expect(document.activeElement).toBe(button('Open new tab')));
  };
  await browse();
  openMenu();
  await browse();
  await act(async () => choose(['/work/a.txt', '/else/b.txt']));
  expect(pickFiles.mock.calls).toEqual([['/work']]);
  expect(strip()).toEqual(['a.txt', 'b.txt']);
});

it('closes a terminal before its tab, and keeps the tab if that fails', async () => {
  show();
  fireEvent.keyDown(button('Open new tab'), { key: 'Enter' });
  fireEvent.click(screen.getByRole('menuitem', { name: 'Terminal' }));
  // It has the focus immediately. Otherwise, a slow computer would write the next letters into the prompt.
  screen.getByText('A shell');
  terminalClose.mockImplementationOnce(() => {
    throw new Error('Not now.');
  });
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  fireEvent.click(button('Close Terminal'));
  await waitFor(() => expect(logged).toHaveBeenCalled());
  logged.mockRestore();
  expect(strip()).toEqual(['Terminal']);
  fireEvent.click(button('Close Terminal'));
  await waitFor(() => expect(strip()).toEqual([]));
  expect(terminalClose.mock.calls[1]).toEqual([test.id, terminalPtyKey(test.id, 'terminal-1')]);
});

it('shows only the active browser tab, and closes the view together with its tab', () => {
  const urls = ['http://localhost:1/', 'http://localhost:2/'] as const;
  store.getState().setCollapsed(test.id, true);
  for (const url of urls) openUrlInWorkPanel(store.getState(), test.id, url);
  show();
  const shown = () => urls.map((url) => screen.queryByText(url) !== null);
  expect(shown()).toEqual([false, true]);
  fireEvent.click(button('Close localhost:2'));
  expect(browserClose.mock.calls).toEqual([[browserViewId(test.id, 'browser-2')]]);
  expect(shown()).toEqual([true, false]);
  fireEvent.click(button('Collapse work panel'));
  expect(shown()).toEqual([false, false]);
});
