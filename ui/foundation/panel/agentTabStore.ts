// The subagents whose conversations are open as tabs above their parent's conversation, in every mode. The tab of a
// finished subagent survives a reload; that of a running one doesn't.
import { create } from 'zustand';
import { changesOf, withoutKeys } from '../stores/storeUpdates';
import { tabStorage } from './tabStorage';
import { type StoredTab, type StoredTabs, type StoredTabsBySession, withoutTab } from './workTabs';

export interface SubagentTabInstance {
  id: string;
  kind: 'subagent';
  subagentId: string;
  /** The title at the time when the tab was opened. */
  subagentTitle: string;
  /** The file with the subagent's transcript. */
  sessionFile?: string;
  /** Set while the subagent runs. */
  parentSessionId?: string;
}

export interface AgentTabPanel {
  instances: readonly SubagentTabInstance[];
  /** Empty while the main agent's conversation is shown. */
  activeTabId: string;
}

interface SubagentTabInput {
  id: string;
  title: string;
  sessionFile?: string;
  parentSessionId?: string;
}

interface AgentTabState {
  /** Keyed by the parent's session id. */
  panels: Readonly<Record<string, AgentTabPanel>>;
  getTabs(parentSessionId: string): AgentTabPanel;
  openSubagentTab(parentSessionId: string, input: SubagentTabInput): string | undefined;
  /** An empty id shows the main agent. */
  setActiveTab(parentSessionId: string, tabId: string): void;
  closeTab(parentSessionId: string, tabId: string): void;
  /**
   * Restores stored tabs. Parents that already have tabs are skipped. For the others, the first source that lists the
   * parent is used.
   */
  hydrate(...sources: (StoredTabsBySession | undefined)[]): void;
  pruneDead(sessionIds: ReadonlySet<string>): void;
}

const ID_PREFIX = 'subagent:';
const NO_TABS: AgentTabPanel = Object.freeze({ instances: [], activeTabId: '' });

const activeAmong = (instances: readonly { id: string }[], activeTabId: string): string =>
  instances.some(({ id }) => id === activeTabId) ? activeTabId : '';

const toTab = ({ id, subagentId, subagentTitle = 'Subagent', sessionFile }: StoredTab): SubagentTabInstance => ({
  id,
  kind: 'subagent',
  subagentId: subagentId ?? id.replace(ID_PREFIX, ''),
  subagentTitle,
  ...(sessionFile !== undefined && { sessionFile }),
});

function fromStored({ instances, activeTabId }: StoredTabs): AgentTabPanel | undefined {
  const tabs = instances.filter(({ kind }) => kind === 'subagent').map(toTab);
  return tabs.length > 0 ? { instances: tabs, activeTabId: activeAmong(tabs, activeTabId) } : undefined;
}

function persistableAgentTabPanels(panels: AgentTabState['panels']): StoredTabsBySession {
  const stored: StoredTabsBySession = {};
  for (const [parentId, panel] of Object.entries(panels)) {
    const instances = panel.instances
      .filter(({ sessionFile, parentSessionId }) => sessionFile && !parentSessionId)
      .map(({ parentSessionId: _parent, ...tab }) => tab);
    if (instances.length > 0) stored[parentId] = { instances, activeTabId: activeAmong(instances, panel.activeTabId) };
  }
  return stored;
}

export const useAgentTabStore = create<AgentTabState>()((set, get) => {
  const storage = tabStorage('agentTabs', () => persistableAgentTabPanels(get().panels));

  const update = (parentSessionId: string, change: (panel: AgentTabPanel) => AgentTabPanel): void => {
    const before = get().getTabs(parentSessionId);
    const after = parentSessionId ? change(before) : before;
    if (after === before) return;
    set(({ panels }) => ({ panels: { ...panels, [parentSessionId]: after } }));
    storage.write();
  };

  return {
    panels: {},
    getTabs: (parentSessionId) => get().panels[parentSessionId] ?? NO_TABS,

    openSubagentTab(parentSessionId, { id: subagentId, title, sessionFile, parentSessionId: liveParent }) {
      if (!parentSessionId || !subagentId) return undefined;
      const id = `${ID_PREFIX}${subagentId}`;
      update(parentSessionId, ({ instances }) => {
        const index = instances.findIndex((tab) => tab.id === id);
        const tab: SubagentTabInstance = {
          ...instances[index],
          id,
          kind: 'subagent',
          subagentId,
          subagentTitle: title,
          ...(sessionFile !== undefined && { sessionFile }),
          ...(liveParent !== undefined && { parentSessionId: liveParent }),
        };
        return { instances: index < 0 ? [...instances, tab] : instances.with(index, tab), activeTabId: id };
      });
      return id;
    },
    setActiveTab: (parentSessionId, tabId) =>
      update(parentSessionId, (panel) =>
        panel.activeTabId === tabId || activeAmong(panel.instances, tabId) !== tabId
          ? panel
          : { ...panel, activeTabId: tabId },
      ),
    closeTab: (parentSessionId, tabId) => update(parentSessionId, (panel) => withoutTab(panel, tabId)),

    hydrate(...sources) {
      storage.open();
      const panels = { ...get().panels };
      for (const [parentId, tabs] of sources.flatMap((source) => Object.entries(source ?? {}))) {
        const panel = panels[parentId] ?? fromStored(tabs);
        if (panel) panels[parentId] = panel;
      }
      set({ panels });
    },
    pruneDead(sessionIds) {
      const { panels } = get();
      set((state) => changesOf(state, { panels: withoutKeys(state.panels, [...sessionIds]) }));
      if (get().panels !== panels) storage.write();
    },
  };
});
