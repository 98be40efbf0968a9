// The chat mode: the sidebar with the chats, and the one on screen.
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

  // With the first chat the sidebar is simply there; it moves only when it is folded.
  const moves = useDeferredValue(hasSidebar);
  return (
    <WorkPanelStoreContext value={useChatWorkPanelStore}>
      <div className="flex h-full flex-col">
        {/* The lists may be long: the conversation goes first. */}
        {isRestored && <SessionListErrorNotice />}
        <ResizableSplit
          className="min-h-0 flex-1"
          primary={hasSidebar && <Sidebar />}
          secondary={<ChatView hasSidebar={hasSidebar} isRestored={isRestored} />}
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
