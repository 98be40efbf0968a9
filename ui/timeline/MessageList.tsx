// The rows of the session on screen, or a notice while there are none.
import { memo, useRef, useState, type ReactNode } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { useHasSubagentResumeInvocations } from '@/ui/foundation/session/useSubagentResume';
import { useActiveSession } from './activeSession';
import { AgentTimeline, TURN_GAP } from './AgentTimeline';
import { useTimelineCopyNormalization } from './useTimelineCopyNormalization';

export interface MessageListProps {
  /** Keeps a prompt at the top of the view while its part of the conversation is visible. */
  pinUserMessages?: boolean;
}

export type MessageListViewState = 'loading' | 'empty' | 'ready';

interface ListFacts {
  isEmpty: boolean;
  isStreaming: boolean;
  timelineHydrated: boolean;
  hasResumeInvocations: boolean;
}

export function resolveMessageListViewState(facts: ListFacts): MessageListViewState {
  const { isEmpty, isStreaming, timelineHydrated, hasResumeInvocations } = facts;
  if (!isEmpty || isStreaming || (timelineHydrated && hasResumeInvocations)) return 'ready';
  return timelineHydrated ? 'empty' : 'loading';
}

export const MessageList = memo(function MessageList({ pinUserMessages }: MessageListProps) {
  const sessionId = useActiveSession((session) => session?.sessionId);
  const state = resolveMessageListViewState({
    isEmpty: useActiveSession((session) => !session?.timeline.length),
    isStreaming: useActiveSession((session) => session !== undefined && session.streamPhase !== 'idle'),
    timelineHydrated: useActiveSession((session) => !session || session.timelineHydrated === true),
    hasResumeInvocations: useHasSubagentResumeInvocations(sessionId),
  });

  if (state === 'loading')
    return (
      <PaneNotice isDelayed className="absolute inset-0">
        Loading messages…
      </PaneNotice>
    );
  if (state === 'empty') return <PaneNotice className="absolute inset-0">No messages yet.</PaneNotice>;
  return (
    // A pinned prompt already has 16 pixels above it. In a narrow chat, a row of buttons appears above the conversation. The
    // distance shrinks then, so that the text hardly moves.
    <Column key={sessionId} className={pinUserMessages ? 'pt-6' : 'pt-[max(1rem,2.5rem-var(--button-row,0px))]'}>
      <AgentTimeline pinUserMessages={pinUserMessages} />
    </Column>
  );
});

/** Fades the conversation in, except right after a prompt was sent, because its text would disappear for a moment. */
function Column({ className, children }: { className: string; children: ReactNode }) {
  const awaitsResponse = useActiveSession((session) => session?.awaitingResponse);
  const [fadesIn] = useState(!awaitsResponse);
  const ref = useRef<HTMLDivElement>(null);
  useTimelineCopyNormalization(ref);
  return (
    <div ref={ref} className={cn('mx-auto max-w-3xl pb-2', className, TURN_GAP, fadesIn && 'animate-fade-in')}>
      {children}
    </div>
  );
}
