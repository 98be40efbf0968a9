// The conversation on screen, or the composer that starts a new one.
import { memo } from 'react';
import { EmptyStateComposer } from '@/ui/composer/EmptyStateComposer';
import { cn } from '@/ui/foundation/kit/cn';
import { useAgentTabStore } from '@/ui/foundation/panel/agentTabStore';
import { useWorkPanelStore } from '@/ui/foundation/panel/workPanelStores';
import { useSessionStore } from '@/ui/foundation/session/modeSession';
import { activeSession } from '@/ui/foundation/session/sessionRecord';
import type { SessionStoreState } from '@/ui/foundation/session/types';
import { useHasSubagentResumeInvocations } from '@/ui/foundation/session/useSubagentResume';
import { useSessionEntry } from '@/ui/foundation/stores/sessionDataStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { WorkPanelExpandButton } from '@/ui/panels/collapseButtons';
import { MissedRunsBanner } from '@/ui/timeline/banners/MissedRunsBanner';
import { AgentTabs } from '@/ui/timeline/subagents/AgentTabs';
import { AgentPane, AgentTimelineView } from '../sessions/conversation';
import { NewSessionScreen } from '../sessions/NewSessionScreen';
import { SidebarExpandButton } from '../sessions/sidebarControls';
import { WorkPanelSplit } from '../sessions/WorkPanelSplit';
import { handleNewChat } from './newChat';

/** True if the chat has no messages yet, and no draft, attachment or queued message either. */
function isBlank(state: SessionStoreState): boolean {
  const session = activeSession(state);
  if (!session) return !state.activeSessionId;
  const { timeline, timelineHydrated, draftRecovered, draft, attachments, queuedMessages } = session;
  const hasPrompt = !!draftRecovered || draft !== '' || attachments.length > 0 || queuedMessages.length > 0;
  return timeline.length === 0 && !!timelineHydrated && !hasPrompt;
}

/** The conversation, with the work panel beside it. */
function OpenChat({ isSidebarHidden }: { isSidebarHidden: boolean }) {
  const session = useSessionEntry(useSessionStore((state) => state.activeSessionId));
  const sessionId = session?.id ?? '';
  const isPanelFolded = useWorkPanelStore((state) => state.isCollapsed(sessionId));
  const agentTabs = useAgentTabStore((state) => state.getTabs(sessionId));
  const hasAgentTabs = agentTabs.instances.length > 0;
  // Beside an open panel, or in a narrow window, the buttons in the corners need a row of their own.
  const buttonRow = isPanelFolded ? '@max-[860px]:[--button-row:39px]' : isSidebarHidden && '[--button-row:39px]';
  return (
    <WorkPanelSplit session={session} storageKeyPrefix="vexel.chat" defaultWidth={480} conversationMinWidth={320}>
      <div className={cn('flex h-full flex-col pt-(--button-row)', !hasAgentTabs && buttonRow)}>
        {session && isPanelFolded && (
          <div className="absolute top-[5px] right-1.5 z-10 flex">
            <WorkPanelExpandButton sessionId={session.id} />
          </div>
        )}
        {hasAgentTabs && (
          <div
            className={cn(
              'flex h-[39px] shrink-0 items-center border-b px-2',
              isSidebarHidden && 'pl-12',
              isPanelFolded && 'pr-12',
            )}
          >
            <AgentTabs key={sessionId} tabKey={sessionId} tabs={agentTabs} />
          </div>
        )}
        <AgentPane sessionId={sessionId}>
          <AgentTimelineView />
        </AgentPane>
      </div>
    </WorkPanelSplit>
  );
}

interface ChatViewProps {
  hasSidebar: boolean;
  /** Whether the main process has reported which chat is open. */
  isRestored: boolean;
}

export const ChatView = memo(function ChatView({ hasSidebar, isRestored }: ChatViewProps) {
  const isSidebarHidden = useUiStore((state) => state.sidebarCollapsed.chat) && hasSidebar;
  const activeSessionId = useSessionStore((state) => state.activeSessionId);
  const hasResumeInvocations = useHasSubagentResumeInvocations(activeSessionId);
  const begins = useSessionStore(isBlank) && !hasResumeInvocations;

  return (
    <main className="flex h-full min-w-0 flex-col">
      <MissedRunsBanner />
      <div className="@container relative flex min-h-0 flex-1 flex-col">
        {isSidebarHidden && (
          <div className="absolute top-2 left-2 z-10 flex">
            <SidebarExpandButton />
          </div>
        )}
        {begins ? (
          <NewSessionScreen>
            {/* Wait until the open chat is known, because it would replace the composer and its text. */}
            {isRestored && <EmptyStateComposer mode="chat" onSubmit={handleNewChat} />}
          </NewSessionScreen>
        ) : (
          <OpenChat isSidebarHidden={isSidebarHidden} />
        )}
      </div>
    </main>
  );
});
