// Failures of a turn, and the retries and compactions that the agent reports during it.
import type { MainEventOf } from '@/bridge/events';
import { compactionMarkerId } from '@/shared/utils/sessions';
import { endUnfinished } from './toolCallEvents';
import type { RetryActivity, SessionViewState, ShownTurnError, TurnActivity } from './types';

export const COMPACTION_FAILED = 'compaction_failed';

export function turnFailed(session: SessionViewState, event: MainEventOf<'error'>): SessionViewState {
  const failed: SessionViewState = {
    ...session,
    streamPhase: 'idle',
    awaitingResponse: false,
    needsInput: false,
    turnActivity: undefined,
    ratableMessageId: undefined,
    toolCalls: endUnfinished(session.toolCalls, 'error'),
  };
  // The sign-in prompt is shown instead of the error.
  if (session.authRequired) return { ...failed, error: undefined };
  const { type: _type, sessionId: _sessionId, ...error } = event;
  const displaced = session.error?.kind === COMPACTION_FAILED && session.streamPhase === 'streaming';
  return {
    ...failed,
    error: { ...error, ...(displaced && { displacedDetail: session.error?.text }) },
    ...(session.startupProgress && { startupFailed: true, startupProgress: undefined }),
  };
}

/**
 * Shows that a compaction has failed. If the turn has failed too, both reasons are shown, or only one if they are the
 * same.
 */
export function withCompactionFailure(session: SessionViewState, text: string): SessionViewState {
  const { error } = session;
  if (error?.text === text || error?.displacedDetail === text) return session;
  if (error && error.kind !== COMPACTION_FAILED) return { ...session, error: { ...error, displacedDetail: text } };
  return { ...session, error: compactionFailure(text) };
}

const compactionFailure = (text: string): ShownTurnError => ({ kind: COMPACTION_FAILED, text });

/** Removes the activity once neither a retry nor a compaction is left. */
function withActivity(session: SessionViewState, change: TurnActivity): SessionViewState {
  const { retry, compaction } = { ...session.turnActivity, ...change };
  const turnActivity = retry || compaction ? { ...(retry && { retry }), ...(compaction && { compaction }) } : undefined;
  return { ...session, turnActivity };
}

export function agentActivity(
  session: SessionViewState,
  { event, startedAt = Date.now(), turnEndedAt }: MainEventOf<'agentActivity'>,
): SessionViewState {
  const { kind, ...details } = event;
  const { retry, compaction } = session.turnActivity ?? {};
  switch (kind) {
    case 'auto_retry_start': {
      const { delayMs: _delay, ...announced } = details;
      return withActivity(session, { retry: { ...announced, startedAt } });
    }
    case 'auto_retry_end':
      return withActivity(session, { retry: undefined });
    case 'summarization_retry_scheduled': {
      const summaryRetry: RetryActivity = { ...details, fromCompaction: true, startedAt };
      return compaction ? withActivity(session, { retry: summaryRetry }) : session;
    }
    case 'summarization_retry_finished':
      return retry?.fromCompaction ? withActivity(session, { retry: undefined }) : session;
    case 'compaction_start':
      return {
        ...withActivity(session, { compaction: { reason: details.reason, startedAt, turnEndedAt } }),
        compactionAbortRequested: undefined,
        pendingCompaction: undefined,
        // The new compaction replaces the one that failed.
        error: session.error?.kind === COMPACTION_FAILED ? undefined : session.error,
      };
    case 'compaction_end':
      return compactionEnded(session, event);
  }
}

function compactionEnded(
  before: SessionViewState,
  { errorMessage, result, aborted }: MainEventOf<'agentActivity'>['event'],
): SessionViewState {
  const session = withActivity({ ...before, compactionAbortRequested: undefined }, { compaction: undefined });
  if (errorMessage !== undefined) {
    return { ...session, error: session.authRequired ? undefined : compactionFailure(errorMessage) };
  }
  if (!result || aborted === true) return session;
  const { tokensBefore } = result as { tokensBefore?: number };
  return {
    ...session,
    timeline: [
      ...session.timeline,
      { kind: 'compaction', id: compactionMarkerId(), ...(tokensBefore !== undefined && { tokensBefore }) },
    ],
  };
}
