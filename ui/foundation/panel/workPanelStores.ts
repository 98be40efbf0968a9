// The work panels of the modes: their stores, how components reach that of the mode on screen, and what happens to all
// of them at once.
import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import { withoutWords } from '../errorMessage';
import { ipc } from '../ipc';
import { useAgentTabStore } from './agentTabStore';
import { createWorkPanelStore, type WorkPanelState, type WorkPanelStore } from './workPanelStore';

export const useCodeWorkPanelStore = createWorkPanelStore({
  initiallyCollapsed: false,
  persistTo: 'codeWorkPanelTabs',
  previewFileTabs: true,
  changesTab: true,
  availableInstanceKinds: ['terminal', 'remote-terminal', 'browser'],
});

export const useChatWorkPanelStore = createWorkPanelStore({
  initiallyCollapsed: true,
  persistTo: 'chatWorkPanelTabs',
  availableInstanceKinds: ['browser'],
  filesExplorer: false,
});

export const allWorkPanelStores: readonly WorkPanelStore[] = [useCodeWorkPanelStore, useChatWorkPanelStore];

/** The store of the mode that a component stands in. */
export const WorkPanelStoreContext = createContext<WorkPanelStore | null>(null);

export function useWorkPanelStore<T>(select: (state: WorkPanelState) => T): T {
  const store = useContext(WorkPanelStoreContext);
  if (!store) throw new Error('WorkPanelStoreContext is missing');
  return useStore(store, select);
}

/** The store itself, for what acts on an event; nothing outside of a mode with a panel. */
export const useWorkPanelStoreApi = (): WorkPanelStore | null => useContext(WorkPanelStoreContext);

let hydration: Promise<void> | undefined;

/** Brings back the tabs of the last run, once. A session that has had a tab opened by then keeps what it has. */
export function hydrateWorkPanelTabs(): Promise<void> {
  hydration ??= ipc.getUiState().then(
    (stored) => {
      // Subagents' tabs once stood among those of the panel.
      useAgentTabStore.getState().hydrate(stored.codeWorkPanelTabs, stored.chatWorkPanelTabs, stored.agentTabs);
      for (const store of allWorkPanelStores) {
        const { persistKey, hydrate } = store.getState();
        hydrate(persistKey && stored[persistKey]);
      }
    },
    (error: unknown) => {
      console.error('[workPanelSurfaces] work tab hydration failed', withoutWords(error));
      for (const store of [useAgentTabStore, ...allWorkPanelStores]) store.getState().hydrate(undefined);
    },
  );
  return hydration;
}

/** The sessions are gone; an id may be the session's own or the harness's. */
export function pruneDeadWorkPanelSessions(sessionIds: ReadonlySet<string>): void {
  for (const store of [...allWorkPanelStores, useAgentTabStore]) store.getState().pruneDead(sessionIds);
}
