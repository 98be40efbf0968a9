// The compactions of a provider's sessions. The agent reports when one starts and ends. Until the end its session takes
// no prompt, so a compaction whose end is never reported is ended here.
import type { AgentActivityEvent } from '@/shared/acp/notifications';
import type { CompactResult } from '@/shared/acp/results';

/** For starting a compaction after the request for it, and for answering the request after the end. */
export const COMPACTION_ANSWER_TIMEOUT_MS = 30_000;
/** For working on it without a report. The summary of a long conversation takes minutes. */
export const COMPACTION_TIMEOUT_MS = 10 * 60_000;

/** Without either member it has completed. */
export type CompactionOutcome = Pick<AgentActivityEvent, 'aborted' | 'errorMessage'>;

interface Compaction {
  /** The agent has reported its start and not its end. */
  isRunning: boolean;
  timer?: NodeJS.Timeout;
  /** Answers the request for it. */
  answer?(result: CompactResult): void;
}

export interface CompactionsDeps {
  /** Reports an end in the agent's place. */
  reportEnd(sessionId: string, outcome: CompactionOutcome): void;
  /** The agent goes on working, but its answers are lost. */
  isLinkLost(): boolean;
}

export class Compactions {
  /** By the harness's session id. */
  private readonly compactions = new Map<string, Compaction>();

  constructor(private readonly deps: CompactionsDeps) {}

  get sessionIds(): string[] {
    return [...this.compactions.keys()];
  }

  /** Completes with the agent's answer, or when the compaction is ended here. */
  async request(sessionId: string, send: () => Promise<CompactResult>): Promise<CompactResult> {
    if (this.compactions.has(sessionId))
      return { status: 'failed', errorMessage: 'The conversation is already being compacted.' };
    const compaction: Compaction = { isRunning: false };
    const ended = new Promise<CompactResult>((resolve) => (compaction.answer = resolve));
    this.compactions.set(sessionId, compaction);
    this.limit(sessionId, COMPACTION_ANSWER_TIMEOUT_MS, { errorMessage: 'The agent did not start the compaction.' });
    let outcome: CompactionOutcome = { aborted: true };
    try {
      const result = await Promise.race([send(), ended]);
      if (result.status === 'completed') outcome = {};
      return result;
    } catch (error) {
      if (compaction.isRunning && this.deps.isLinkLost()) return await ended;
      throw error;
    } finally {
      if (this.compactions.get(sessionId) === compaction) this.end(sessionId, outcome);
    }
  }

  /** To be told of everything that the agent reports about its work. */
  reported(sessionId: string, { kind }: AgentActivityEvent): void {
    const compaction = this.compactions.get(sessionId);
    if (kind === 'compaction_end') {
      if (!compaction) return;
      compaction.isRunning = false;
      if (compaction.answer) this.limit(sessionId, COMPACTION_ANSWER_TIMEOUT_MS, {});
      else this.forget(sessionId);
    } else if (kind === 'compaction_start' || compaction?.isRunning) {
      this.compactions.set(sessionId, Object.assign(compaction ?? {}, { isRunning: true }));
      this.limit(sessionId, COMPACTION_TIMEOUT_MS, { errorMessage: 'The agent did not finish the compaction.' });
    }
  }

  /** Also reports the end of one that is not known here: whoever ends it has seen it running. */
  end(sessionId: string, outcome: CompactionOutcome): void {
    const isOver = this.compactions.get(sessionId)?.isRunning === false;
    this.forget(sessionId, outcome);
    if (!isOver) this.deps.reportEnd(sessionId, outcome);
  }

  /** Ends it without a report. */
  forget(sessionId: string, { errorMessage, aborted }: CompactionOutcome = { aborted: true }): void {
    const compaction = this.compactions.get(sessionId);
    clearTimeout(compaction?.timer);
    this.compactions.delete(sessionId);
    if (errorMessage) compaction?.answer?.({ status: 'failed', errorMessage });
    else compaction?.answer?.({ status: aborted ? 'cancelled' : 'completed' });
  }

  private limit(sessionId: string, ms: number, outcome: CompactionOutcome): void {
    const compaction = this.compactions.get(sessionId);
    if (!compaction) return;
    clearTimeout(compaction.timer);
    compaction.timer = setTimeout(() => this.end(sessionId, outcome), ms);
  }
}
