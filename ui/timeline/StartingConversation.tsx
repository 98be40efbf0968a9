// What a new session shows below its first prompt until its agent has started.
import type { SessionMeta } from '@/shared/types/session';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { useAnnouncement } from '@/ui/foundation/kit/StatusRegion';
import { elapsedSecondsFrom, formatDuration } from '@/ui/foundation/kit/time';
import { useSessionStore } from '@/ui/foundation/session/modeSession';
import { isTurnLive } from '@/ui/foundation/session/sessionRecord';
import type { SessionViewState } from '@/ui/foundation/session/types';
import { TICK_INTERVAL_MS, useCounter } from './controls/useCounter';

const STEP_LABELS: Readonly<Record<string, string>> = {
  preparing: 'Preparing workspace…',
  cloning: 'Cloning repository…',
  fetching: 'Fetching repository…',
  'creating-worktree': 'Creating worktree…',
};

const hasAgentContent = ({ messages }: SessionViewState): boolean =>
  [...messages.entries()].some(([, { role }]) => role !== 'user');

/**
 * Shows the placeholder only while something is being prepared, because it would hide errors and requests. It stays
 * even after the user has stopped the prompt, because the preparation of a workspace continues.
 */
const shouldShowStartingConversation = (session: SessionViewState): boolean =>
  (session.awaitingResponse || (session.startupProgress !== undefined && isTurnLive(session))) &&
  !session.startupFailed &&
  !session.pendingApproval &&
  !session.pendingElicitation &&
  !hasAgentContent(session);

export const useIsStartingConversation = ({ id, acpSessionId }: SessionMeta): boolean =>
  useSessionStore(({ sessions }) => !acpSessionId && !!sessions[id] && shouldShowStartingConversation(sessions[id]));

function StepTime({ since }: { since: number }) {
  useCounter(TICK_INTERVAL_MS);
  return formatDuration(elapsedSecondsFrom(since));
}

export function StartingConversationPlaceholder({ sessionId }: { sessionId: string }) {
  const progress = useSessionStore(({ sessions }) => sessions[sessionId]?.startupProgress);
  const step = progress?.step && (STEP_LABELS[progress.step] ?? progress.step);
  useAnnouncement(step);
  return (
    <PaneNotice isDelayed className="gap-1 bg-background">
      Starting conversation…
      {progress && step && (
        <span className="text-xs">
          {step} · <StepTime key={progress.since} since={progress.since} />
        </span>
      )}
    </PaneNotice>
  );
}
