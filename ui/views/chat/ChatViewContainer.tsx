// The chat mode: its sidebar and the chat on screen.
import { useCallback, useDeferredValue } from 'react';
import { ResizableSplit } from '@/ui/foundation/kit/ResizableSplit';
import { useChatWorkPanelStore, WorkPanelStoreContext } from '@/ui/foundation/panel/workPanelStores';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { SessionListErrorNotice } from '../sessions/SessionListErrorNotice';
import { useRestoredTabs } from '../sessions/useRestoredTabs';
import { ChatView } from './ChatView';
import { Sidebar } from './Sidebar';

export function ChatViewContainer() {
  const hasSidebar = useSessionDataStore(({ sessions }) => sessions.some(({ scope }) => scope === 'chat'));
  const collapsed = useUiStore((state) => state.sidebarCollapsed.chat);
  const setCollapsed = useCallback((next: boolean) => useUiStore.getState().setSidebarCollapsed('chat', next), []);

  const isRestored = useRestoredTabs();

  // Deferred, so that the sidebar appears without an animation with the first chat. Only collapsing is animated.
  const moves = useDeferredValue(hasSidebar);
  return (
    <WorkPanelStoreContext value={useChatWorkPanelStore}>
      <div className="flex h-full flex-col">
        {/* Loads the lists, which may be long, so show the conversation first. */}
        {isRestored && <SessionListErrorNotice />}
        <ResizableSplit
          className="min-h-0 flex-1"
          primary={hasSidebar && <Sidebar />}
          secondary={<ChatView hasSidebar={hasSidebar} isRestored={isRestored} />}
          primaryName="sidebar"
          storageKey="vexel.chat.sidebarWidth"
          defaultWidth={256}
          primaryMinWidth={160}
          primaryMaxWidth={400}
          secondaryMinWidth={360}
          collapsed={collapsed || !hasSidebar}
          onCollapsedChange={setCollapsed}
          hideDividerWhenCollapsed={!hasSidebar}
          paneTransition={moves}
        />
      </div>
    </WorkPanelStoreContext>
  );
}
