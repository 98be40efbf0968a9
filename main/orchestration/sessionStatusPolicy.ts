// The only writer of a session's status after its creation. The flows report what happened; this decides whether the
// session is being worked on, waits for the user, or rests.
import { createLogger } from '@/main/core/logging';
import type { SessionStatusPatch } from '@/main/sessions/sessionStore';
import { isSettled } from '@/shared/acp/protocol';
import { createSessionOutcomeScheduler, type TurnOutcome } from './sessionOutcomes';

const log = createLogger('sessionStatusPolicy');

export interface SessionStatusPolicyDeps {
  updateStatus(sessionId: string, patch: SessionStatusPatch): Promise<unknown>;
  clearNeedsInput(sessionId: string): Promise<unknown>;
  /** An agent in one of the session's terminals runs or waits for the user. */
  isAttentionPending?(sessionId: string): boolean;
}

/** Turns what happens to a session into the status that lists show. Never rejects; nobody waits for most of it. */
export interface TurnStatus {
  sendAccepted(sessionId: string): Promise<void>;
  promptArrived(sessionId: string): Promise<void>;
  promptAnswered(sessionId: string): Promise<void>;
  /** No turn goes on after the answer: the request was a subagent's, or has outlived its turn. */
  promptAnsweredBetweenTurns(sessionId: string): Promise<void>;
  turnCompleted(sessionId: string): Promise<void>;
  turnAborted(sessionId: string): Promise<void>;
  turnErrored(sessionId: string): Promise<void>;
  foregroundActivityEnded(sessionId: string): Promise<void>;
  sessionClosed(sessionId: string): Promise<void>;
  backgroundTaskUpdated(sessionId: string, toolCallId: string, status?: string, handoff?: boolean): Promise<void>;
  hasBackgroundTask(sessionId: string, toolCallId: string): boolean;
  /** What goes on in the session beside its turns. */
  backgroundWork(sessionId: string): { toolCallIds: string[]; isCompacting: boolean };
}

/** No operation ever rejects. */
export interface SessionStatusPolicy extends TurnStatus {
  compactionStarted(sessionId: string, reason?: string): Promise<void>;
  compactionEnded(sessionId: string): Promise<void>;
  /** The reason of each compaction that runs, by session. */
  readonly compactions: ReadonlyMap<string, string | undefined>;
  /** The user looks at the session. */
  markSeen(sessionId: string): Promise<void>;
  /** The record says that the session is at work, but that may have ended while it was archived and kept its status. */
  unarchived(sessionId: string): Promise<void>;
  /** Tells whether a turn of the session is under way; until it is set, none is. */
  setStreamingCheck(check: (sessionId: string) => boolean): void;
}

export function createSessionStatusPolicy(deps: SessionStatusPolicyDeps): SessionStatusPolicy {
  let isStreaming: (sessionId: string) => boolean = () => false;
  const compacting = new Map<string, string | undefined>();
  const promptWaiting = new Set<string>();
  /** Looked at since the current turn began: its end is no news. */
  const seen = new Set<string>();
  /** Tool calls that work in the background, by session. */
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
    turnCompleted: (sessionId) => turnEnded(sessionId, 'completed'),
    turnAborted: (sessionId) => turnEnded(sessionId, 'aborted'),
    turnErrored: (sessionId) => turnEnded(sessionId, 'errored'),
    async foregroundActivityEnded(sessionId) {
      if (outcomes.hasDeferredOutcome(sessionId)) await backgroundWorkEnded(sessionId);
    },
    compactions: compacting,
    async compactionStarted(sessionId, reason) {
      compacting.set(sessionId, reason);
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
