// Handles unprompted turns, which agents begin by themselves, for example after a background task has finished. They
// stream to the page like any other turn, but aren't written to the session's file, because the agent's own log contains
// them.
import { createLogger } from '@/main/core/logging';
import { isAppQuitting } from '@/main/core/quitting';
import type { RunBoundary } from '@/main/orchestration/sessionCallbacks';
import type { StreamCallbacks } from '@/main/sessionProvider/types';
import type { Session } from '@/shared/types/session';
import type { PendingSends } from './pendingSends';
import type { ToolSegment } from './streamContext';
import { nextTurnSeq } from './steers';
import { readStream, type StreamReader, type StreamReaderDeps } from './streamReader';

const log = createLogger('agentRun');

/**
 * If a local agent doesn't announce a turn, it doesn't report its end either. Such a turn ends when the agent has been
 * quiet for this long. Otherwise, a few late words after a reply would keep the session busy forever.
 */
export const UNANNOUNCED_RUN_IDLE_MS = 10_000;

interface AdoptedRun {
  sessionId: string;
  acpSessionId: string;
  /** Allows restarts of the local agent again. Unset for a turn in a remote workspace, which doesn't delay them. */
  allowRestarts?(): Promise<void>;
  /** A number from `nextTurnSeq`. */
  startedAt: number;
  aborted: boolean;
  /** Unset until the agent has streamed something. */
  stream?: StreamReader;
  /** The agent's latest message, which its log doesn't contain yet. */
  reply?: { role: 'assistant'; content: string; messageId: string };
  /** Ends the turn when the agent is quiet. Unset if the end will be reported. */
  idleTimer?: NodeJS.Timeout;
  /** When the timer last fired, the agent was quiet but busy, for example with a long tool call. */
  wasBusy?: boolean;
}

type Deps = StreamReaderDeps & { pendingSends: Pick<PendingSends, 'isAnnounced'> };

export class AgentRunStreamer implements RunBoundary {
  private readonly runs = new Map<string, AdoptedRun>();

  constructor(private readonly deps: Deps) {
    deps.acpHandler.onSessionClosed((sessionId, acpSessionId) => this.sessionClosed(sessionId, acpSessionId));
  }

  get streamingSessionIds(): string[] {
    return [...this.runs.keys()];
  }

  isStreaming(sessionId: string): boolean {
    return this.runs.has(sessionId);
  }

  calls(sessionId: string): ToolSegment[] {
    return this.runs.get(sessionId)?.stream?.calls() ?? [];
  }

  withReply(session: Session): Session {
    const reply = this.runs.get(session.id)?.reply;
    return reply ? { ...session, messages: [...session.messages, reply] } : session;
  }

  // ---- Start and end

  onRunStart(sessionId: string, acpSessionId: string, reason?: string): void {
    const run = this.adopt(sessionId, acpSessionId);
    clearTimeout(run.idleTimer);
    run.idleTimer = undefined;
    if (reason) this.deps.pageMessenger.post({ type: 'backgroundRunStarted', sessionId, reason });
  }

  onRunEnd(sessionId: string, stopReason?: string): void {
    const run = this.runs.get(sessionId);
    if (run) void this.settle(run, stopReason);
  }

  /** Shows that the agent is working, unless the page already does. */
  adopt(sessionId: string, acpSessionId: string): AdoptedRun {
    const known = this.runs.get(sessionId);
    if (known) return known;
    const { acpHandler, sessionStatusPolicy, pageMessenger } = this.deps;
    const run: AdoptedRun = {
      sessionId,
      acpSessionId,
      allowRestarts: acpHandler.isRemoteSession(acpSessionId) ? undefined : acpHandler.restartGate.hold('adoptedRuns'),
      startedAt: nextTurnSeq(),
      aborted: false,
    };
    if (run.allowRestarts) run.idleTimer = setTimeout(() => this.endIfIdle(run), UNANNOUNCED_RUN_IDLE_MS).unref();
    this.runs.set(sessionId, run);
    log.info({ sessionId, acpSessionId }, 'adopted agent-initiated run');
    pageMessenger.post({ type: 'streamStart', sessionId });
    void sessionStatusPolicy.sendAccepted(sessionId);
    return run;
  }

  private endIfIdle(run: AdoptedRun): void {
    const { acpHandler, sessionStatusPolicy, steers } = this.deps;
    const { sessionId, startedAt, stream, wasBusy } = run;
    run.wasBusy =
      stream?.calls().some(({ success, handoff }) => success === undefined && !handoff) ||
      // The agent may have discarded an earlier one with the turn for which it was meant.
      steers.isWaiting(sessionId, startedAt) ||
      sessionStatusPolicy.backgroundWork(sessionId).isCompacting ||
      acpHandler.isWaitingForUser(sessionId);
    // If it was busy until now, the agent may need a moment to continue.
    if (run.wasBusy || wasBusy) run.idleTimer?.refresh();
    else this.onRunEnd(sessionId);
  }

  /** Stops the session's turn. Resolves when the page has been notified. */
  async cancel(sessionId: string): Promise<void> {
    const run = this.runs.get(sessionId);
    if (!run) return;
    log.info({ sessionId, acpSessionId: run.acpSessionId }, 'cancel adopted run');
    run.aborted = true;
    try {
      await this.deps.acpHandler.cancelTurn(run.acpSessionId);
    } catch (error) {
      log.warn({ sessionId }, 'could not ask the agent to stop the run', error);
    }
    await this.settle(run);
  }

  private sessionClosed(sessionId: string, acpSessionId?: string): void {
    const { acpHandler, sessionStatusPolicy } = this.deps;
    const run = this.runs.get(sessionId);
    // Ignore the end of an agent session that this session no longer uses.
    const bound = run?.acpSessionId ?? acpHandler.getSessionState(sessionId)?.acpSessionId;
    if (acpSessionId !== undefined && bound !== undefined && bound !== acpSessionId) return;
    if (run) {
      run.aborted = true;
      void this.settle(run);
    }
    this.endBackgroundWork(sessionId);
    void sessionStatusPolicy.sessionClosed(sessionId);
  }

  /**
   * Reports the session's background work as failed. The agent can no longer report its end, so the page would wait
   * forever.
   */
  private endBackgroundWork(sessionId: string): void {
    const { pageMessenger, sessionStatusPolicy, pendingSends } = this.deps;
    const { toolCallIds, isCompacting } = sessionStatusPolicy.backgroundWork(sessionId);
    for (const toolCallId of toolCallIds) pageMessenger.toolCallUpdate(sessionId, { toolCallId, status: 'failed' });
    // During a turn, the turn's own failure ends the compaction.
    if (isCompacting && !pendingSends.isAnnounced(sessionId)) {
      pageMessenger.post({
        type: 'agentActivity',
        sessionId,
        event: { kind: 'compaction_end', errorMessage: 'The agent has stopped.' },
      });
    }
  }

  private async settle(run: AdoptedRun, stopReason?: string): Promise<void> {
    const { sessionId, aborted } = run;
    if (this.runs.get(sessionId) !== run) return;
    const { pageMessenger, sessionStatusPolicy, pendingSends, steers } = this.deps;
    this.runs.delete(sessionId);
    clearTimeout(run.idleTimer);
    run.stream?.end();
    steers.turnEnded(sessionId);
    pageMessenger.post({ type: 'streamEnd', sessionId });
    if (aborted || stopReason === 'cancelled') void sessionStatusPolicy.turnAborted(sessionId);
    else if (stopReason === 'error' || stopReason === 'refusal') void sessionStatusPolicy.turnErrored(sessionId);
    else void sessionStatusPolicy.turnCompleted(sessionId);
    log.info({ sessionId, aborted }, 'adopted run settled');
    await run.allowRestarts?.();
    // A turn that has begun in the meantime sends its own `agentDone`; this one would end it too early.
    if (!this.runs.has(sessionId) && !pendingSends.isAnnounced(sessionId))
      pageMessenger.post({ type: 'agentDone', sessionId, aborted: aborted || isAppQuitting() });
  }

  // ---- Streaming

  /** Receives what the session streams while none of the user's prompts is running. */
  buildSessionCallbacks(sessionId: string, acpSessionId: string): StreamCallbacks {
    const stream = readStream(
      this.deps,
      { sessionId, acpSessionId },
      {
        beginRun: (isNew) => {
          const isLate = () => !isNew || this.deps.acpHandler.isStopped(acpSessionId);
          if (!this.isStreaming(sessionId) && isLate()) return false;
          const run = this.adopt(sessionId, acpSessionId);
          run.stream = stream;
          run.idleTimer?.refresh();
          return true;
        },
        addText: (text, messageId) => {
          const run = this.runs.get(sessionId);
          const before = run?.reply?.messageId === messageId ? run.reply.content : '';
          if (run) run.reply = { role: 'assistant', content: before + text, messageId };
        },
      },
    );
    return stream.callbacks;
  }
}
