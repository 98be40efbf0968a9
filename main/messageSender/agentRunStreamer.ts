// What agents do between the user's prompts, for example when a background task has finished. Such a run streams to the
// page like a turn, but nothing of it is written to the session: the harness's own log keeps it.
import { createLogger } from '@/main/core/logging';
import { isAppQuitting } from '@/main/core/quitting';
import type { RunBoundary } from '@/main/orchestration/sessionCallbacks';
import { LATE_UPDATES_MS } from '@/main/sessionProvider/client/turnCompleteTracker';
import { nextTurnSeq } from '@/main/sessionProvider/turnSequence';
import type { StreamCallbacks } from '@/main/sessionProvider/types';
import type { ToolSegment } from './streamContext';
import { readStream, type StreamReader, type StreamReaderDeps } from './streamReader';

const log = createLogger('agentRun');

interface AdoptedRun {
  sessionId: string;
  acpSessionId: string;
  /** Its agent works in a remote workspace, and restarts of the local one do not wait for it. */
  isRemote: boolean;
  aborted: boolean;
  /** Nothing until it has said something. */
  stream?: StreamReader;
  /** Taken by the harness, not yet by the agent. */
  pendingSteers: { text: string }[];
  /** Turn sequence number. */
  startedAt: number;
  stopReason?: string;
}

type Deps = StreamReaderDeps & {
  /** A prompt of the user has begun its turn. */
  hasAcceptedSend(sessionId: string): boolean;
};

export class AgentRunStreamer implements RunBoundary {
  private readonly runs = new Map<string, AdoptedRun>();
  /** By session, when its latest run was stopped. */
  private readonly stoppedAt = new Map<string, number>();

  constructor(private readonly deps: Deps) {
    deps.acpHandler.onSessionClosed((sessionId, acpSessionId) => this.sessionClosed(sessionId, acpSessionId));
  }

  get streamingSessionIds(): string[] {
    return [...this.runs.keys()];
  }

  isStreaming(sessionId: string): boolean {
    return this.runs.has(sessionId);
  }

  /** The run's own list. */
  pendingSteers(sessionId: string): { text: string }[] {
    return this.runs.get(sessionId)?.pendingSteers ?? [];
  }

  /** The agent has answered a prompt since, so it is done with the run. */
  forgetStopped(sessionId: string): void {
    this.stoppedAt.delete(sessionId);
  }

  calls(sessionId: string): ToolSegment[] {
    return this.runs.get(sessionId)?.stream?.calls() ?? [];
  }

  // ---- Beginning and end

  onRunStart(sessionId: string, acpSessionId: string, reason?: string): void {
    this.adopt(sessionId, acpSessionId);
    if (reason) this.deps.webviewMessenger.backgroundRunStarted(sessionId, reason);
  }

  onRunEnd(sessionId: string, stopReason?: string): void {
    const run = this.runs.get(sessionId);
    if (!run) return;
    run.stopReason = stopReason;
    void this.settle(run);
  }

  private adopt(sessionId: string, acpSessionId: string): AdoptedRun {
    const known = this.runs.get(sessionId);
    if (known) return known;
    const run: AdoptedRun = {
      sessionId,
      acpSessionId,
      isRemote: this.deps.acpHandler.isRemoteSession(acpSessionId),
      aborted: false,
      pendingSteers: [],
      startedAt: nextTurnSeq(),
    };
    this.runs.set(sessionId, run);
    log.info({ sessionId, acpSessionId }, 'adopted agent-initiated run');
    if (!run.isRemote) this.deps.acpHandler.beginAdoptedSessionRun();
    this.deps.webviewMessenger.streamStart(sessionId);
    void this.deps.sessionStatusPolicy.sendAccepted(sessionId);
    return run;
  }

  /** Stops the session's run; completes when that is told. */
  async cancel(sessionId: string): Promise<void> {
    const run = this.runs.get(sessionId);
    if (!run) return;
    log.info({ sessionId, acpSessionId: run.acpSessionId }, 'cancel adopted run');
    run.aborted = true;
    try {
      await this.deps.acpHandler.cancelTurn(run.acpSessionId);
    } catch (error) {
      log.warn({ sessionId }, 'the harness could not be asked to stop the run', error);
    }
    this.stoppedAt.set(sessionId, Date.now());
    await this.settle(run);
  }

  private sessionClosed(sessionId: string, acpSessionId?: string): void {
    const { acpHandler, sessionStatusPolicy } = this.deps;
    const run = this.runs.get(sessionId);
    // A notice about a harness session that this one was bound to earlier says nothing about it now.
    const bound = run?.acpSessionId ?? acpHandler.getSessionState(sessionId)?.acpSessionId;
    if (acpSessionId !== undefined && bound !== undefined && bound !== acpSessionId) return;
    if (run) {
      run.aborted = true;
      void this.settle(run);
    }
    this.stoppedAt.delete(sessionId);
    this.deps.steerEchoes.forget(sessionId);
    this.endBackgroundWork(sessionId);
    void sessionStatusPolicy.sessionClosed(sessionId);
  }

  /** It ended with the harness's session, which can no longer say so: the page would wait for it for ever. */
  private endBackgroundWork(sessionId: string): void {
    const { webviewMessenger, sessionStatusPolicy, hasAcceptedSend } = this.deps;
    const { toolCallIds, isCompacting } = sessionStatusPolicy.backgroundWork(sessionId);
    for (const toolCallId of toolCallIds) webviewMessenger.toolCallUpdate(sessionId, { toolCallId, status: 'failed' });
    // A turn's own failure ends its compaction.
    if (isCompacting && !hasAcceptedSend(sessionId)) {
      webviewMessenger.agentActivity(sessionId, { kind: 'compaction_end', errorMessage: 'The agent has stopped.' });
    }
  }

  private async settle(run: AdoptedRun): Promise<void> {
    const { sessionId, pendingSteers, aborted, stopReason } = run;
    if (this.runs.get(sessionId) !== run) return;
    const { acpHandler, webviewMessenger, sessionStatusPolicy, hasAcceptedSend } = this.deps;
    this.runs.delete(sessionId);
    run.stream?.end();
    if (pendingSteers.length > 0)
      webviewMessenger.steerQueueDropped(
        sessionId,
        pendingSteers.map(({ text }) => text),
      );
    webviewMessenger.streamEnd(sessionId);
    if (aborted || stopReason === 'cancelled') void sessionStatusPolicy.turnAborted(sessionId);
    else if (stopReason === 'error' || stopReason === 'refusal') void sessionStatusPolicy.turnErrored(sessionId);
    else void sessionStatusPolicy.turnCompleted(sessionId);
    log.info({ sessionId, aborted }, 'adopted run settled');
    try {
      if (!run.isRemote) await acpHandler.endAdoptedSessionRun();
    } catch (error) {
      log.error({ sessionId }, 'ending the adopted run failed', error);
    }
    // What began meanwhile has an end of its own, and must not be ended by this one.
    if (!this.runs.has(sessionId) && !hasAcceptedSend(sessionId))
      webviewMessenger.agentDone(sessionId, aborted || isAppQuitting());
  }

  // ---- The stream

  /** What the session streams while no prompt of the user runs. */
  buildSessionCallbacks(sessionId: string, acpSessionId: string): StreamCallbacks {
    const stream = readStream(
      this.deps,
      { sessionId, acpSessionId },
      {
        beginRun: (isNew) => {
          const isLate = Date.now() - (this.stoppedAt.get(sessionId) ?? 0) < LATE_UPDATES_MS;
          if ((isLate || !isNew) && !this.isStreaming(sessionId)) return false;
          this.adopt(sessionId, acpSessionId).stream = stream;
          return true;
        },
      },
    );
    return stream.callbacks;
  }

  /** Takes a steer that the harness has accepted. False when it belongs to no run that is still there. */
  trackSteer(sessionId: string, text: string, issuedAt: number): boolean {
    const run = this.runs.get(sessionId);
    if (!run || run.startedAt > issuedAt) return false;
    run.pendingSteers.push({ text });
    return true;
  }
}
