// The work panel stores of all modes, how components access the one for their mode, and operations on all of them.
import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import { loggableError } from '../errorMessage';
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

/** The store of the mode that a component belongs to. */
export const WorkPanelStoreContext = createContext<WorkPanelStore | null>(null);

export function useWorkPanelStore<T>(select: (state: WorkPanelState) => T): T {
  const store = useContext(WorkPanelStoreContext);
  if (!store) throw new Error('WorkPanelStoreContext is missing');
  return useStore(store, select);
}

/** The store itself, for event handlers. Null in a mode without a work panel. */
export const useWorkPanelStoreApi = (): WorkPanelStore | null => useContext(WorkPanelStoreContext);

let hydration: Promise<void> | undefined;

/**
 * Restores the tabs that were open at the last exit, once. Sessions in which a tab has already been opened keep their
 * current tabs.
 */
export function hydrateWorkPanelTabs(): Promise<void> {
  hydration ??= ipc.getUiState().then(
    (stored) => {
      // Earlier versions stored subagents' tabs together with those of the panel.
      useAgentTabStore.getState().hydrate(stored.codeWorkPanelTabs, stored.chatWorkPanelTabs, stored.agentTabs);
      for (const store of allWorkPanelStores) {
        const { persistKey, hydrate } = store.getState();
        hydrate(persistKey && stored[persistKey]);
      }
    },
    (error: unknown) => {
      console.error('[workPanelSurfaces] work tab hydration failed', loggableError(error));
      for (const store of [useAgentTabStore, ...allWorkPanelStores]) store.getState().hydrate(undefined);
    },
  );
  return hydration;
}

/** Call this when sessions were deleted. An id may be the session's own or the agent's. */
export function pruneDeadWorkPanelSessions(sessionIds: ReadonlySet<string>): void {
  for (const store of [...allWorkPanelStores, useAgentTabStore]) store.getState().pruneDead(sessionIds);
}
