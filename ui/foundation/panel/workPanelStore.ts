// The state of the work panel for each session of a mode: its tabs, whether it is collapsed, and whether the files
// drawer is open. Every change of the tabs is written to the UI-state file.
import { create, type StoreApi, type UseBoundStore } from 'zustand';
import { buildVexelFileUrl, VEXEL_FILE_SCHEME } from '@/shared/constants/schemes';
import { changesOf, withEntry, withoutKeys } from '../stores/storeUpdates';
import { tabStorage, type TabStorageKey } from './tabStorage';
import {
  CHANGES_TAB,
  CHANGES_TAB_ID,
  fileTabId,
  nextTabId,
  NO_TABS,
  type StoredTabs,
  type StoredTabsBySession,
  toStoredTab,
  withoutTab,
  type WorkPanelSessionTabs,
  type WorkTabInstance,
  type WorkTabKind,
} from './workTabs';

export interface WorkPanelStoreOptions {
  /** The default for a session whose panel the user has never collapsed or expanded. */
  initiallyCollapsed: boolean;
  /** Without a key, nothing is stored. */
  persistTo?: TabStorageKey;
  /** A file may open as a preview tab, which the next previewed file reuses. */
  previewFileTabs?: boolean;
  /** Whether sessions have the Changes tab. */
  changesTab?: boolean;
  /** The types of tabs that `openTab` may open. */
  availableInstanceKinds?: readonly WorkTabKind[];
  filesExplorer?: boolean;
}

type Flags = Readonly<Record<string, true>>;

/** An action without a session id does nothing. */
export interface WorkPanelState {
  readonly changesTab: boolean;
  readonly availableInstanceKinds: readonly WorkTabKind[];
  readonly filesExplorer: boolean;
  readonly persistKey: TabStorageKey | undefined;
  panels: Readonly<Record<string, WorkPanelSessionTabs>>;
  filesDrawerOpen: Flags;
  /** Whether an open drawer is docked beside the tabs. */
  filesSidebarPinned: Flags;

  isCollapsed(sessionId: string): boolean;
  setCollapsed(sessionId: string, collapsed: boolean): void;
  toggleCollapsed(sessionId: string): void;
  getTabs(sessionId: string): WorkPanelSessionTabs;
  setActiveTab(sessionId: string, tabId: string): void;
  /** Returns the new tab's id. */
  openTab(sessionId: string, kind: WorkTabKind): string | undefined;
  openFileTab(sessionId: string, path: string, mode: 'preview' | 'pinned'): string | undefined;
  pinFileTab(sessionId: string, tabId: string): void;
  /** The caller has to end whatever is running in the tab. */
  closeTab(sessionId: string, tabId: string): void;
  openChangesTab(sessionId: string): string | undefined;
  /** Opens a session's first tabs, once. `open` says whether there are changes to show. */
  seedTabs(sessionId: string, open: boolean): void;
  openHtmlPreviewTab(sessionId: string, path: string): string | undefined;
  setBrowserUrl(sessionId: string, tabId: string, url: string): void;
  setBrowserTitle(sessionId: string, tabId: string, title: string): void;
  setBrowserViewMode(sessionId: string, tabId: string, mode: 'rendered' | 'source'): void;
  setFilesDrawerOpen(sessionId: string, open: boolean): void;
  toggleFilesDrawer(sessionId: string): void;
  toggleFilesSidebarPinned(sessionId: string): void;
  /** Writes immediately. Unlike all other writes, it resolves when it is done and rejects if it fails. */
  persistTarget(): Promise<void>;
  /** Restores stored tabs for all sessions that the store doesn't contain yet. */
  hydrate(stored: StoredTabsBySession | undefined): void;
  pruneDead(sessionIds: ReadonlySet<string>): void;
}

export type WorkPanelStore = UseBoundStore<StoreApi<WorkPanelState>>;

type Change = (tabs: WorkPanelSessionTabs) => WorkPanelSessionTabs;

const withFlag = (flags: Flags, key: string, on: boolean): Flags =>
  on ? withEntry(flags, key, true) : withoutKeys(flags, [key]);

const activated = (tabs: WorkPanelSessionTabs, activeTabId: string): WorkPanelSessionTabs =>
  tabs.activeTabId === activeTabId ? tabs : { ...tabs, activeTabId };

const appended = (tabs: WorkPanelSessionTabs, tab: WorkTabInstance): WorkPanelSessionTabs => ({
  ...tabs,
  instances: [...tabs.instances, tab],
  activeTabId: tab.id,
});

const replaced = (tabs: WorkPanelSessionTabs, tab: WorkTabInstance, next: WorkTabInstance): WorkPanelSessionTabs => ({
  ...tabs,
  instances: tabs.instances.with(tabs.instances.indexOf(tab), next),
});

const pinned = ({ preview: _preview, ...tab }: WorkTabInstance): WorkTabInstance => tab;

function withFileTab(tabs: WorkPanelSessionTabs, path: string, isPreview: boolean): WorkPanelSessionTabs {
  const id = fileTabId(path);
  const open = tabs.instances.find((tab) => tab.id === id);
  if (open) return activated(open.preview && !isPreview ? replaced(tabs, open, pinned(open)) : tabs, id);
  const next: WorkTabInstance = { id, kind: 'file', path, ...(isPreview && { preview: true }) };
  const taken = isPreview && tabs.instances.find(({ preview }) => preview);
  return taken ? activated(replaced(tabs, taken, next), id) : appended(tabs, next);
}

function withHtmlPreview(tabs: WorkPanelSessionTabs, sessionId: string, path: string): WorkPanelSessionTabs {
  const fresh: WorkTabInstance = {
    id: `html:${path}`,
    kind: 'browser',
    url: buildVexelFileUrl(sessionId, path),
    sourcePath: path,
    viewMode: 'rendered',
  };
  const bound = tabs.instances.find((tab) => tab.kind === 'browser' && tab.sourcePath === path);
  if (bound) return activated(tabs, bound.id);
  // The user may have navigated to another page in this tab.
  const navigated = tabs.instances.find(({ id }) => id === fresh.id);
  return navigated ? activated(replaced(tabs, navigated, { ...navigated, ...fresh }), fresh.id) : appended(tabs, fresh);
}

function atUrl(tab: WorkTabInstance, url: string): WorkTabInstance {
  if (tab.sourcePath === undefined || url.startsWith(`${VEXEL_FILE_SCHEME}://`)) return { ...tab, url };
  const { sourcePath: _sourcePath, viewMode: _viewMode, ...rest } = tab;
  return { ...rest, url };
}

/** Earlier versions stored the tabs of subagents here too. `useAgentTabStore` restores those. */
const withoutSubagents = ({ instances, activeTabId, ...tabs }: StoredTabs): StoredTabs => ({
  ...tabs,
  instances: instances.filter(({ kind }) => kind !== 'subagent'),
  activeTabId: instances.some(({ id, kind }) => kind === 'subagent' && id === activeTabId) ? '' : activeTabId,
});

function fromStored(stored: StoredTabs, changesTab: boolean): WorkPanelSessionTabs {
  const { activeTabId, seeded, collapsed, ...tabs } = withoutSubagents(stored);
  const instances = tabs.instances as WorkTabInstance[];
  // Records from before `seeded` was added don't list the Changes tab, although every session had it.
  const lacksChanges = seeded === undefined && changesTab && !instances.some(({ id }) => id === CHANGES_TAB_ID);
  if (lacksChanges) instances.unshift(CHANGES_TAB);
  const isKnown = activeTabId === '' || instances.some(({ id }) => id === activeTabId);
  return {
    instances,
    activeTabId: isKnown ? activeTabId : (instances[0]?.id ?? ''),
    seeded: seeded ?? true,
    ...(collapsed !== undefined && { collapsed }),
  };
}

function toStored({ panels, filesSidebarPinned }: WorkPanelState): StoredTabsBySession {
  const stored: StoredTabsBySession = {};
  for (const id of new Set([...Object.keys(panels), ...Object.keys(filesSidebarPinned)])) {
    const { instances, activeTabId, seeded, collapsed } = panels[id] ?? NO_TABS;
    const filesPinned = filesSidebarPinned[id];
    if (instances.length === 0 && !filesPinned && !seeded && collapsed === undefined) continue;
    stored[id] = {
      activeTabId,
      seeded,
      instances: instances.map(toStoredTab),
      ...(filesPinned && { filesPinned }),
      ...(collapsed !== undefined && { collapsed }),
    };
  }
  return stored;
}

export function createWorkPanelStore({
  initiallyCollapsed,
  persistTo,
  previewFileTabs = false,
  changesTab = false,
  availableInstanceKinds = ['terminal', 'remote-terminal', 'browser'],
  filesExplorer = true,
}: WorkPanelStoreOptions): WorkPanelStore {
  return create<WorkPanelState>()((set, get) => {
    const storage = tabStorage(persistTo, () => toStored(get()));

    /** Changes one session's tabs and returns them. If nothing has changed, nothing is written. */
    const update = (sessionId: string, change: Change, isWritten = true): WorkPanelSessionTabs => {
      const before = get().getTabs(sessionId);
      if (!sessionId) return before;
      const after = change(before);
      if (after === before) return before;
      set(({ panels }) => ({ panels: { ...panels, [sessionId]: after } }));
      if (isWritten) storage.write();
      return after;
    };
    const updateTab = (
      sessionId: string,
      tabId: string,
      change: (tab: WorkTabInstance) => WorkTabInstance,
      isWritten?: boolean,
    ) =>
      update(
        sessionId,
        (tabs) => {
          const tab = tabs.instances.find(({ id }) => id === tabId);
          const next = tab && change(tab);
          return !tab || !next || next === tab ? tabs : replaced(tabs, tab, next);
        },
        isWritten,
      );

    return {
      changesTab,
      availableInstanceKinds,
      filesExplorer,
      persistKey: persistTo,
      panels: {},
      filesDrawerOpen: {},
      filesSidebarPinned: {},

      isCollapsed: (sessionId) => get().panels[sessionId]?.collapsed ?? initiallyCollapsed,
      setCollapsed: (sessionId, collapsed) =>
        void update(sessionId, (tabs) => {
          const { collapsed: before = initiallyCollapsed, ...rest } = tabs;
          if (before === collapsed) return tabs;
          return collapsed === initiallyCollapsed ? rest : { ...rest, collapsed };
        }),
      toggleCollapsed: (sessionId) => get().setCollapsed(sessionId, !get().isCollapsed(sessionId)),
      getTabs: (sessionId) => get().panels[sessionId] ?? NO_TABS,

      setActiveTab: (sessionId, tabId) =>
        void update(sessionId, (tabs) =>
          tabs.instances.some(({ id }) => id === tabId) ? activated(tabs, tabId) : tabs,
        ),
      openTab(sessionId, kind) {
        if (!sessionId || !availableInstanceKinds.includes(kind)) return undefined;
        return update(sessionId, (tabs) => appended(tabs, { id: nextTabId(tabs.instances, kind), kind })).activeTabId;
      },
      openFileTab(sessionId, path, mode) {
        if (!sessionId || !path) return undefined;
        return update(sessionId, (tabs) => withFileTab(tabs, path, previewFileTabs && mode === 'preview')).activeTabId;
      },
      pinFileTab: (sessionId, tabId) => void updateTab(sessionId, tabId, (tab) => (tab.preview ? pinned(tab) : tab)),
      closeTab: (sessionId, tabId) => void update(sessionId, (tabs) => withoutTab(tabs, tabId)),

      openChangesTab(sessionId) {
        if (!sessionId || !changesTab) return undefined;
        const isOpen = ({ instances }: WorkPanelSessionTabs) => instances.some(({ id }) => id === CHANGES_TAB_ID);
        return update(sessionId, (tabs) =>
          isOpen(tabs) ? activated(tabs, CHANGES_TAB_ID) : appended(tabs, CHANGES_TAB),
        ).activeTabId;
      },
      seedTabs(sessionId, open) {
        if (!changesTab) return;
        update(sessionId, (tabs) => {
          if (tabs.seeded) return tabs;
          const seeded = { ...tabs, seeded: true };
          if (!open || tabs.instances.some(({ id }) => id === CHANGES_TAB_ID)) return seeded;
          return { ...appended(seeded, CHANGES_TAB), activeTabId: tabs.activeTabId || CHANGES_TAB_ID };
        });
      },

      openHtmlPreviewTab(sessionId, path) {
        if (!sessionId || !path) return undefined;
        return update(sessionId, (tabs) => withHtmlPreview(tabs, sessionId, path)).activeTabId;
      },
      setBrowserUrl: (sessionId, tabId, url) => void updateTab(sessionId, tabId, (tab) => atUrl(tab, url)),
      setBrowserTitle: (sessionId, tabId, title) =>
        void updateTab(sessionId, tabId, (tab) => (tab.title === title ? tab : { ...tab, title }), false),
      setBrowserViewMode: (sessionId, tabId, viewMode) =>
        void updateTab(
          sessionId,
          tabId,
          (tab) => ((tab.viewMode ?? 'rendered') === viewMode ? tab : { ...tab, viewMode }),
          false,
        ),

      setFilesDrawerOpen(sessionId, open) {
        if (!sessionId) return;
        set((state) => changesOf(state, { filesDrawerOpen: withFlag(state.filesDrawerOpen, sessionId, open) }));
      },
      toggleFilesDrawer: (sessionId) => get().setFilesDrawerOpen(sessionId, !get().filesDrawerOpen[sessionId]),
      toggleFilesSidebarPinned(sessionId) {
        if (!sessionId) return;
        set(({ filesSidebarPinned, filesDrawerOpen }) => ({
          filesSidebarPinned: withFlag(filesSidebarPinned, sessionId, !filesSidebarPinned[sessionId]),
          filesDrawerOpen: withFlag(filesDrawerOpen, sessionId, true),
        }));
        storage.write();
      },

      persistTarget: () => storage.writeNow(),
      hydrate(stored) {
        storage.open();
        if (!stored) return;
        const { panels, filesDrawerOpen, filesSidebarPinned } = get();
        const added = Object.entries(stored).filter(([id]) => !panels[id]);
        if (added.length === 0) return;
        const docked: Flags = Object.fromEntries(
          added.filter(([, { filesPinned }]) => filesPinned).map(([id]) => [id, true as const]),
        );
        set({
          panels: { ...panels, ...Object.fromEntries(added.map(([id, tabs]) => [id, fromStored(tabs, changesTab)])) },
          filesDrawerOpen: { ...filesDrawerOpen, ...docked },
          filesSidebarPinned: { ...filesSidebarPinned, ...docked },
        });
      },
      pruneDead(sessionIds) {
        const ids = [...sessionIds];
        const before = get();
        set((state) =>
          changesOf(state, {
            panels: withoutKeys(state.panels, ids),
            filesDrawerOpen: withoutKeys(state.filesDrawerOpen, ids),
            filesSidebarPinned: withoutKeys(state.filesSidebarPinned, ids),
          }),
        );
        if (get() !== before) storage.write();
      },
    };
  });
}
