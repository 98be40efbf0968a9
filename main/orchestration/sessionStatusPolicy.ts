// Maintains each session's status after its creation; no other file writes it. The callers report what happened, and
// this file decides whether the session is working, waiting for the user, or idle.
import { createLogger } from '@/main/core/logging';
import type { SessionStatusPatch } from '@/main/sessions/sessionStore';
import { isSettled } from '@/shared/acp/protocol';
import { createSessionOutcomeScheduler, type TurnOutcome } from './sessionOutcomes';

const log = createLogger('sessionStatusPolicy');

export interface SessionStatusPolicyDeps {
  updateStatus(sessionId: string, patch: SessionStatusPatch): Promise<unknown>;
  clearNeedsInput(sessionId: string): Promise<unknown>;
  /** Called when an agent asks the user something. */
  onPromptArrived?(sessionId: string): void;
  /** Whether an agent in one of the session's terminals is running or waiting for the user. */
  isAttentionPending?(sessionId: string): boolean;
}

/**
 * Turns the events of a session into the status that lists show. Never rejects, because most callers don't wait for the
 * result.
 */
export interface TurnStatus {
  sendAccepted(sessionId: string): Promise<void>;
  /** The agent waits for a permission or an answer. Here and below, "prompt" means such a request to the user. */
  promptArrived(sessionId: string): Promise<void>;
  promptAnswered(sessionId: string): Promise<void>;
  /** Like `promptAnswered`, but no turn continues: the request came from a subagent, or its turn has ended. */
  promptAnsweredBetweenTurns(sessionId: string): Promise<void>;
  /** The request has ended without an answer. Between turns, the session stays marked until the user has seen it. */
  promptWithdrawn(sessionId: string): Promise<void>;
  turnCompleted(sessionId: string): Promise<void>;
  turnAborted(sessionId: string): Promise<void>;
  turnErrored(sessionId: string): Promise<void>;
  foregroundActivityEnded(sessionId: string): Promise<void>;
  sessionClosed(sessionId: string): Promise<void>;
  backgroundTaskUpdated(sessionId: string, toolCallId: string, status?: string, handoff?: boolean): Promise<void>;
  hasBackgroundTask(sessionId: string, toolCallId: string): boolean;
  /** The work that is going on in the session outside of its turns. */
  backgroundWork(sessionId: string): { toolCallIds: string[]; isCompacting: boolean };
}

interface RunningCompaction {
  reason?: string;
  startedAt: number;
  /** Set if the compaction has outlasted its turn. */
  turnEndedAt?: number;
}

/** No operation ever rejects. */
export interface SessionStatusPolicy extends TurnStatus {
  compactionStarted(sessionId: string, reason?: string): Promise<void>;
  compactionEnded(sessionId: string): Promise<void>;
  /** The running compactions, by session id. */
  readonly compactions: ReadonlyMap<string, RunningCompaction>;
  /** The user is looking at the session. */
  markSeen(sessionId: string): Promise<void>;
  /** Corrects the status of a session that was archived while it was working: the work may have ended since. */
  unarchived(sessionId: string): Promise<void>;
  /** Sets the check for a running turn. Until then, no session counts as running. */
  setStreamingCheck(check: (sessionId: string) => boolean): void;
}

export function createSessionStatusPolicy(deps: SessionStatusPolicyDeps): SessionStatusPolicy {
  let isStreaming: (sessionId: string) => boolean = () => false;
  const compacting = new Map<string, RunningCompaction>();
  const promptWaiting = new Set<string>();
  /** Sessions that the user has looked at since their current turn began, so that its end doesn't count as unread. */
  const seen = new Set<string>();
  /** The tool calls that are running in the background, by session id. */
  const backgroundTasks = new Map<string, Set<string>>();

  const outcomes = createSessionOutcomeScheduler({ isStreaming: (sessionId) => isStreaming(sessionId), applyOutcome });

  const write = async (failure: string, sessionId: string, operation: () => Promise<unknown>) => {
    try {
      await operation();
    } catch (error) {
      log.error({ sessionId }, failure, error);
    }
  };
  const writeStatus = (sessionId: string, patch: SessionStatusPatch) =>
    write('status write failed', sessionId, () => deps.updateStatus(sessionId, patch));
  const writeWorking = (sessionId: string) => writeStatus(sessionId, { status: 'in-progress', needsInput: false });
  const writeWaiting = (sessionId: string) =>
    writeStatus(sessionId, { status: 'review', needsInput: true, needsInputSince: Date.now() });
  const writeIdle = (sessionId: string) => writeStatus(sessionId, { status: 'review', needsInput: false });
  const clearNeedsInput = (sessionId: string) =>
    write('markSeen failed', sessionId, () => deps.clearNeedsInput(sessionId));

  async function applyOutcome(sessionId: string, outcome?: TurnOutcome): Promise<void> {
    if (outcome !== 'completed') return writeIdle(sessionId);
    await writeWaiting(sessionId);
    if (seen.delete(sessionId)) await clearNeedsInput(sessionId);
  }

  const hasBackgroundWork = (sessionId: string) => compacting.has(sessionId) || backgroundTasks.has(sessionId);

  const resetTurn = (sessionId: string) => {
    outcomes.clear(sessionId);
    promptWaiting.delete(sessionId);
    seen.delete(sessionId);
  };

  const turnEnded = (sessionId: string, outcome: TurnOutcome) => {
    promptWaiting.delete(sessionId);
    if (outcome !== 'completed') seen.delete(sessionId);
    const compaction = compacting.get(sessionId);
    if (compaction) compaction.turnEndedAt = Date.now();
    return outcomes.turnEnded(sessionId, outcome, hasBackgroundWork(sessionId));
  };

  const backgroundWorkEnded = (sessionId: string) =>
    outcomes.backgroundWorkEnded(sessionId, hasBackgroundWork(sessionId), promptWaiting.has(sessionId));

  const forgetTask = (sessionId: string, toolCallId: string): boolean => {
    const tasks = backgroundTasks.get(sessionId);
    const known = tasks?.delete(toolCallId) ?? false;
    if (tasks?.size === 0) backgroundTasks.delete(sessionId);
    return known;
  };

  return {
    setStreamingCheck(check) {
      isStreaming = check;
    },
    async sendAccepted(sessionId) {
      resetTurn(sessionId);
      await writeWorking(sessionId);
    },
    async promptArrived(sessionId) {
      resetTurn(sessionId);
      promptWaiting.add(sessionId);
      deps.onPromptArrived?.(sessionId);
      await writeWaiting(sessionId);
    },
    async promptAnswered(sessionId) {
      resetTurn(sessionId);
      await writeWorking(sessionId);
    },
    async promptAnsweredBetweenTurns(sessionId) {
      if (!promptWaiting.delete(sessionId)) return;
      await (hasBackgroundWork(sessionId) ? writeWorking(sessionId) : writeIdle(sessionId));
    },
    async promptWithdrawn(sessionId) {
      if (!promptWaiting.delete(sessionId)) return;
      if (isStreaming(sessionId) || hasBackgroundWork(sessionId)) await writeWorking(sessionId);
    },
    turnCompleted: (sessionId) => turnEnded(sessionId, 'completed'),
    turnAborted: (sessionId) => turnEnded(sessionId, 'aborted'),
    turnErrored: (sessionId) => turnEnded(sessionId, 'errored'),
    async foregroundActivityEnded(sessionId) {
      if (outcomes.hasDeferredOutcome(sessionId)) await backgroundWorkEnded(sessionId);
    },
    compactions: compacting,
    async compactionStarted(sessionId, reason) {
      compacting.set(sessionId, { reason, startedAt: Date.now() });
      if (!promptWaiting.has(sessionId)) await writeWorking(sessionId);
    },
    async compactionEnded(sessionId) {
      if (compacting.delete(sessionId)) await backgroundWorkEnded(sessionId);
    },
    hasBackgroundTask: (sessionId, toolCallId) => backgroundTasks.get(sessionId)?.has(toolCallId) ?? false,
    backgroundWork: (sessionId) => ({
      toolCallIds: [...(backgroundTasks.get(sessionId) ?? [])],
      isCompacting: compacting.has(sessionId),
    }),
    async backgroundTaskUpdated(sessionId, toolCallId, status, handoff) {
      if (isSettled(status)) {
        if (forgetTask(sessionId, toolCallId)) await backgroundWorkEnded(sessionId);
        return;
      }
      const tasks = backgroundTasks.get(sessionId) ?? new Set();
      if (!handoff || tasks.has(toolCallId)) return;
      backgroundTasks.set(sessionId, tasks.add(toolCallId));
      if (!promptWaiting.has(sessionId)) await writeWorking(sessionId);
    },
    async sessionClosed(sessionId) {
      const hadBackgroundWork = hasBackgroundWork(sessionId);
      for (const sessions of [promptWaiting, seen, compacting, backgroundTasks]) sessions.delete(sessionId);
      if (hadBackgroundWork || outcomes.hasDeferredOutcome(sessionId)) await backgroundWorkEnded(sessionId);
    },
    async markSeen(sessionId) {
      if (promptWaiting.has(sessionId) || deps.isAttentionPending?.(sessionId) || isStreaming(sessionId)) return;
      seen.add(sessionId);
      await clearNeedsInput(sessionId);
    },
    async unarchived(sessionId) {
      if (hasBackgroundWork(sessionId) || deps.isAttentionPending?.(sessionId) || isStreaming(sessionId)) return;
      await writeIdle(sessionId);
    },
  };
}
