// The chat mode: the sidebar with the chats, and the one on screen.
import { useCallback, useDeferredValue } from 'react';
import { ResizableSplit } from '@/ui/foundation/kit/ResizableSplit';
import { useChatWorkPanelStore, WorkPanelStoreContext } from '@/ui/foundation/panel/workPanelStores';
import { useChatSessionStore } from '@/ui/foundation/session/sessionStore';
import type { SessionStoreState } from '@/ui/foundation/session/types';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { SessionListErrorNotice } from '../sessions/SessionListErrorNotice';
import { useRestoredTabs } from '../sessions/useRestoredTabs';
import { useScopedSessions } from '../sessions/useSessionLists';
import { ChatView } from './ChatView';
import { Sidebar } from './Sidebar';

/** Apart from the rest, so that only this is drawn again when lists change. */
function ListNotice() {
  const { error, retry } = useScopedSessions('chat');
  return <SessionListErrorNotice error={error} onRetry={retry} />;
}

const isChat = ({ scope }: { scope: string }): boolean => scope === 'chat';
/** Asked at every token: the answer is kept for as long as the list is the same. */
const chatsIn = new WeakMap<SessionStoreState['tabs'], boolean>();
function hasChats(sessions: SessionStoreState['tabs']): boolean {
  const known = chatsIn.get(sessions) ?? sessions.some(isChat);
  chatsIn.set(sessions, known);
  return known;
}

export function ChatViewContainer() {
  const hasSidebar = useChatSessionStore(({ tabs, savedSessions }) => hasChats(tabs) || hasChats(savedSessions));
  const collapsed = useUiStore((state) => state.sidebarCollapsed.chat);
  const setCollapsed = useCallback((next: boolean) => useUiStore.getState().setSidebarCollapsed('chat', next), []);

  const isRestored = useRestoredTabs();

  // With the first chat the sidebar is simply there; it moves only when it is folded.
  const moves = useDeferredValue(hasSidebar);
  return (
    <WorkPanelStoreContext value={useChatWorkPanelStore}>
      <div className="flex h-full flex-col">
        {/* The lists may be long: the conversation goes first. */}
        {isRestored && <ListNotice />}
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
