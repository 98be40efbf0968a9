// The conversation of the active session: its messages and, below them, open requests and the composer.
import type { ReactNode } from 'react';
import { isTurnLive } from '@/ui/foundation/session/sessionRecord';
import { useActiveSession } from './activeSession';
import { ConfigStatusBanner } from './banners/ConfigStatusBanner';
import { RestartPendingBanner } from './banners/RestartPendingBanner';
import { AgentTimelineComposer } from './composer/AgentTimelineComposer';
import { AgentConversationLayout } from './layout/AgentConversationLayout';
import { ComposerCards } from './layout/ComposerCards';
import { MessageList } from './MessageList';
import { PermissionPrompt } from './PermissionPrompt';
import { Elicitation } from './questions/Elicitation';
import { TimelineRail } from './rail/TimelineRail';
import { TodosPanel } from './TodosPanel';
import { TurnErrorPopup } from './TurnErrorPopup';

export interface AgentTimelineViewProps {
  composerPlaceholder?: string;
  /** Keeps a prompt at the top of the view while its part of the conversation is visible. */
  pinUserMessages?: boolean;
  /** Shown below the messages, instead of the line that says what the agent is doing. */
  notice?: ReactNode;
}

export function AgentTimelineView({ composerPlaceholder, pinUserMessages, notice }: AgentTimelineViewProps) {
  const sessionId = useActiveSession((session) => session?.sessionId);
  const rowCount = useActiveSession((session) => session?.timeline.length);
  const scrollSignal = useActiveSession((session) => session?.scrollSignal);
  const streamPhase = useActiveSession((session) => session?.streamPhase);
  const awaitingResponse = useActiveSession((session) => session?.awaitingResponse);
  const isLive = useActiveSession((session) => session !== undefined && isTurnLive(session));

  return (
    <>
      <ConfigStatusBanner />
      <AgentConversationLayout
        deps={[rowCount, scrollSignal, streamPhase]}
        resetKey={sessionId}
        awaitingResponse={awaitingResponse}
        smoothFollow={isLive}
        notice={notice}
        renderOverlay={({ scroller, jumpTo }) => <TimelineRail scroller={scroller} jumpTo={jumpTo} />}
        footer={
          <div className="flex min-h-0 flex-col pb-5 [anchor-name:--conversation-footer]">
            <ComposerCards
              requests={
                <>
                  <PermissionPrompt />
                  <Elicitation />
                </>
              }
            >
              <TodosPanel />
              <TurnErrorPopup />
              <RestartPendingBanner />
            </ComposerCards>
            <AgentTimelineComposer placeholder={composerPlaceholder} />
          </div>
        }
      >
        <MessageList pinUserMessages={pinUserMessages} />
      </AgentConversationLayout>
    </>
  );
}
