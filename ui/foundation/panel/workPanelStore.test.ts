import { beforeEach, expect, it, vi } from 'vitest';
import type { UiState } from '@/shared/types/uiState';
import { stubBridge } from '../session/testing/testSession';
import { createWorkPanelStore, type WorkPanelStoreOptions } from './workPanelStore';
import { visibleWorkTabs, workTabLabel } from './workTabs';

let calls: ReturnType<typeof stubBridge>;
beforeEach(() => {
  calls = stubBridge();
});

const written = () => calls.filter(([name]) => name === 'setUiState').map(([, , value]) => value);
const CODE: WorkPanelStoreOptions = {
  initiallyCollapsed: false,
  persistTo: 'codeWorkPanelTabs',
  previewFileTabs: true,
  changesTab: true,
};

function store(options: Partial<WorkPanelStoreOptions> = {}, stored: UiState['codeWorkPanelTabs'] = {}) {
  const made = createWorkPanelStore({ ...CODE, ...options });
  made.getState().hydrate(stored);
  return {
    ...made.getState(),
    /** The ids in the order of the strip. A preview tab is marked with "?", the active one with "*". */
    strip: () => {
      const { instances, activeTabId } = made.getState().getTabs('s');
      return instances.map(({ id, preview }) => id + (preview ? '?' : '') + (id === activeTabId ? '*' : '')).join(' ');
    },
    subscribe: made.subscribe,
    state: made.getState,
  };
}

it('reuses a single tab for previewed files, without moving it', () => {
  const { openFileTab, pinFileTab, seedTabs, strip } = store();
  openFileTab('s', 'notes.txt', 'preview');
  seedTabs('s', true);
  openFileTab('s', 'plan.txt', 'preview');
  expect(strip()).toBe('file:plan.txt?* changes');
  openFileTab('s', 'plan.txt', 'pinned');
  openFileTab('s', 'b.txt', 'preview');
  expect(strip()).toBe('file:plan.txt changes file:b.txt?*');
  pinFileTab('s', 'file:b.txt');
  openFileTab('s', 'plan.txt', 'preview');
  expect(strip()).toBe('file:plan.txt* changes file:b.txt');

  const chat = store({ previewFileTabs: false });
  chat.openFileTab('s', 'a', 'preview');
  chat.openFileTab('s', 'b', 'preview');
  expect(chat.strip()).toBe('file:a file:b*');
});

it.each([
  ['terminal-2', 'terminal-1 terminal-3 terminal-4*'],
  ['terminal-3', 'terminal-1 terminal-2 terminal-3*'],
])('numbers the next terminal correctly after %s was closed', (closed, expected) => {
  const { openTab, closeTab, strip } = store();
  for (let count = 0; count < 3; count++) openTab('s', 'terminal');
  closeTab('s', closed);
  openTab('s', 'terminal');
  expect(strip()).toBe(expected);
});

it('activates the neighbour of a closed tab', () => {
  const { openFileTab, setActiveTab, closeTab, strip } = store();
  for (const path of ['a', 'b', 'c', 'd']) openFileTab('s', path, 'pinned');
  setActiveTab('s', 'file:b');
  const seen = ['file:a', 'file:b', 'file:d', 'file:c'].map((id) => (closeTab('s', id), strip()));
  expect(seen).toEqual(['file:b* file:c file:d', 'file:c* file:d', 'file:c*', '']);
});

it('opens the changes tab of a session once, and not again after the user closed it', () => {
  const { openFileTab, seedTabs, closeTab, strip } = store();
  openFileTab('s', 'a', 'pinned');
  seedTabs('s', true);
  expect(strip()).toBe('file:a* changes');
  closeTab('s', 'changes');
  seedTabs('s', true);
  expect(strip()).toBe('file:a*');
});

it('shows a previewed file again after the user has navigated to another page in its tab', () => {
  const { openHtmlPreviewTab, setBrowserUrl, openTab, strip, getTabs } = store();
  openHtmlPreviewTab('s', 'docs/a b.html');
  const fresh = getTabs('s').instances[0];
  expect(fresh).toMatchObject({ url: 'vexel-file://local/s/docs/a%20b.html', sourcePath: 'docs/a b.html' });
  setBrowserUrl('s', 'html:docs/a b.html', 'https://example.com/x');
  expect(workTabLabel(getTabs('s').instances[0]!)).toBe('example.com');
  openTab('s', 'browser');
  openHtmlPreviewTab('s', 'docs/a b.html');
  expect([strip(), getTabs('s').instances[0]]).toEqual(['html:docs/a b.html* browser-1', fresh]);
});

it('writes every change that must survive a reload, and nothing else', async () => {
  const { state, subscribe, ...panel } = store();
  const listener = vi.fn();
  subscribe(listener);
  panel.setCollapsed('s', false);
  panel.setActiveTab('s', 'nothing');
  panel.closeTab('s', 'nothing');
  panel.openFileTab('', 'a', 'pinned');
  panel.setFilesDrawerOpen('s', false);
  panel.pruneDead(new Set(['s']));
  expect(listener).not.toHaveBeenCalled();
  panel.setFilesDrawerOpen('s', true);
  await panel.persistTarget();
  expect(written()).toEqual([{}]);

  panel.toggleFilesSidebarPinned('s');
  panel.openFileTab('t', 'a', 'preview');
  panel.toggleCollapsed('t');
  await panel.persistTarget();
  expect(written().at(-1)).toEqual({
    s: { activeTabId: '', seeded: false, instances: [], filesPinned: true },
    t: {
      activeTabId: 'file:a',
      seeded: false,
      instances: [{ id: 'file:a', kind: 'file', path: 'a' }],
      collapsed: true,
    },
  });
  panel.toggleFilesSidebarPinned('s');
  expect(state().filesDrawerOpen).toEqual({ s: true });
  panel.pruneDead(new Set(['t']));
  await panel.persistTarget();
  expect(written().at(-1)).toEqual({});
});

it('never overwrites stored tabs that have not been read yet', async () => {
  const { getState } = createWorkPanelStore(CODE);
  const { openFileTab, persistTarget, hydrate } = getState();
  openFileTab('new', 'a', 'pinned');
  const write = persistTarget();
  hydrate({
    new: { activeTabId: '', instances: [], seeded: true },
    old: { activeTabId: '', instances: [], seeded: true },
  });
  await write;
  expect(written().map((value) => Object.keys(value as object))).toEqual([
    ['new', 'old'],
    ['new', 'old'],
  ]);
  expect(getState().getTabs('new').activeTabId).toBe('file:a');
});

const file = { id: 'file:a', kind: 'file', path: 'a' } as const;
const subagent = { id: 'subagent:x', kind: 'subagent' } as const;
it.each([
  ['an old record', { activeTabId: 'file:a', instances: [file] }, 'changes file:a*'],
  ['a missing active tab', { activeTabId: 'gone', instances: [file], seeded: true }, 'file:a*'],
  ["a subagent's tab", { activeTabId: 'subagent:x', instances: [file, subagent], seeded: true }, 'file:a'],
])('restores stored tabs: %s', (_case, stored, expected) => {
  const { strip, getTabs } = store({}, { s: stored });
  expect([strip(), getTabs('s').seeded]).toEqual([expected, true]);
});

it('reopens a pinned drawer', () => {
  const { state } = store({}, { s: { activeTabId: '', instances: [], seeded: true, filesPinned: true } });
  expect([state().filesDrawerOpen, state().filesSidebarPinned]).toEqual([{ s: true }, { s: true }]);
});

it('hides the file tabs of a session that runs elsewhere, but keeps them', () => {
  const { openFileTab, openTab, setActiveTab, getTabs } = store();
  openTab('s', 'remote-terminal');
  openTab('s', 'remote-terminal');
  openFileTab('s', 'a', 'pinned');
  const { instances, activeTabId } = visibleWorkTabs(getTabs('s'), true);
  expect([instances.map(workTabLabel), activeTabId]).toEqual([
    ['Terminal (remote)', 'Terminal (remote) #2'],
    'remote-terminal-1',
  ]);
  setActiveTab('s', 'remote-terminal-2');
  expect(visibleWorkTabs(getTabs('s'), true).activeTabId).toBe('remote-terminal-2');
  expect(getTabs('s').instances).toHaveLength(3);
});
