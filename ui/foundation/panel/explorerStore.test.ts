import { beforeEach, expect, it, vi } from 'vitest';
import { useWorkPanelExplorerStore } from './explorerStore';
import { useFileRevealStore } from './fileRevealStore';
import { getFilesTreeScroll, restoreFilesTreeScroll, setFilesTreeScroll } from './filesTreeScroll';
import { openInWorkPanel, openPickedPath } from './openInWorkPanel';
import { useChatWorkPanelStore, useCodeWorkPanelStore } from './workPanelStores';

const explorer = useWorkPanelExplorerStore;
const session = (id: string) => {
  const { selectedFilePath, selectedFileKind, expandedDirs } = explorer.getState();
  return [selectedFilePath[id], selectedFileKind[id], [...(expandedDirs[id] ?? [])]];
};
const initial = explorer.getState();
beforeEach(() => explorer.setState(initial, true));

it('expands the folders around a file or folder, and notifies nobody if they are already expanded', () => {
  const { openFileInExplorer, openDirInExplorer, toggleDir, setSelectedFilePath } = initial;
  openFileInExplorer('s', 'docs/guide/intro.md');
  expect(session('s')).toEqual(['docs/guide/intro.md', 'file', ['docs', 'docs/guide']]);
  const listener = vi.fn();
  const unsubscribe = explorer.subscribe(listener);
  openFileInExplorer('s', 'docs/guide/intro.md');
  openDirInExplorer('s', '.');
  openDirInExplorer('', 'docs');
  initial.setChangeScope('', 'staged');
  initial.clearChangesNavTarget('s');
  expect(listener).not.toHaveBeenCalled();
  unsubscribe();

  toggleDir('s', 'docs');
  openFileInExplorer('s', 'docs/guide/intro.md');
  openDirInExplorer('s', 'src/app');
  expect(session('s')).toEqual(['src/app', 'dir', ['docs/guide', 'docs', 'src', 'src/app']]);
  setSelectedFilePath('s', 'a.txt');
  expect(session('s').slice(0, 2)).toEqual(['a.txt', 'file']);
});

it('gives each request to show a change a new number', () => {
  const { navigateToChange, clearChangesNavTarget } = initial;
  const target = () => explorer.getState().changesNavTarget.s;
  navigateToChange('s', 'a');
  navigateToChange('s', 'a');
  expect(target()).toEqual({ path: 'a', seq: 2 });
  clearChangesNavTarget('s');
  navigateToChange('s', '');
  expect(target()).toBeUndefined();
  navigateToChange('s', 'a');
  expect(target()?.seq).toBe(3);
});

it('opens a file at the given lines, in the session that requested it', () => {
  const panel = useCodeWorkPanelStore.getState();
  panel.setCollapsed('s', true);
  openInWorkPanel(panel, 's', 'src/a.ts', { range: { start: 1 } });
  openInWorkPanel(panel, 's', 'src/a.ts', { range: { start: 12 } });
  openInWorkPanel(panel, 's', '~/notes.txt');
  expect(panel.isCollapsed('s')).toBe(false);
  expect(session('s')).toEqual(['src/a.ts', 'file', ['src']]);
  const { consume } = useFileRevealStore.getState();
  expect(consume('t', 'src/a.ts')).toBeUndefined();
  expect(consume('s', 'src/a.ts')?.range).toEqual({ start: 12 });
  expect(consume('s', 'src/a.ts')).toBeUndefined();
});

it('shows a chosen file in the tree if the tree contains it', () => {
  const panel = useCodeWorkPanelStore.getState();
  openPickedPath(panel, 'p', '/work', '/work/docs/a.md');
  openPickedPath(panel, 'p', '/work', '/elsewhere/b.md');
  expect(panel.getTabs('p').instances).toEqual([
    { id: 'file:docs/a.md', kind: 'file', path: 'docs/a.md' },
    { id: 'file:/elsewhere/b.md', kind: 'file', path: '/elsewhere/b.md' },
  ]);
  expect(session('p')[0]).toBe('docs/a.md');
});

it('remembers a tree’s scroll position until no panel contains the session', () => {
  const root = document.createElement('div');
  root.innerHTML = '<div data-files-scroll></div>';
  const chat = useChatWorkPanelStore.getState();
  chat.openFileTab('kept', 'a', 'pinned');
  for (const id of ['kept', 'gone']) setFilesTreeScroll(id, 120);
  useCodeWorkPanelStore.getState().setFilesDrawerOpen('kept', true);
  expect([getFilesTreeScroll('kept'), getFilesTreeScroll('gone')]).toEqual([120, undefined]);
  restoreFilesTreeScroll('kept', root);
  restoreFilesTreeScroll('gone', root);
  expect(root.firstElementChild?.scrollTop).toBe(120);
});
