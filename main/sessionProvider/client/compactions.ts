// Tracks the compactions of a provider's sessions. The agent reports when one starts and ends. A session accepts no
// prompt during a compaction, so a compaction whose end is never reported is ended here.
import type { AgentActivityEvent } from '@/shared/acp/notifications';
import type { CompactResult } from '@/shared/acp/results';

/** How long the agent may take to start a requested compaction and, after its end, to answer the request. */
export const COMPACTION_ANSWER_TIMEOUT_MS = 30_000;
/** How long the agent may report nothing during a compaction. Summarizing a long conversation takes minutes. */
export const COMPACTION_TIMEOUT_MS = 10 * 60_000;

/** If both are absent, the compaction has completed. */
export type CompactionOutcome = Pick<AgentActivityEvent, 'aborted' | 'errorMessage'>;

interface Compaction {
  /** The agent has reported the start, but not the end. */
  isRunning: boolean;
  timer?: NodeJS.Timeout;
  /** Answers the request that started the compaction. */
  answer?(result: CompactResult): void;
}

export interface CompactionsDeps {
  /** Reports the end of a compaction on the agent's behalf. */
  reportEnd(sessionId: string, outcome: CompactionOutcome): void;
  /** True if the agent is still working, but its answers no longer arrive. */
  isLinkLost(): boolean;
}

export class Compactions {
  /** Keyed by the agent's session id. */
  private readonly compactions = new Map<string, Compaction>();

  constructor(private readonly deps: CompactionsDeps) {}

  get sessionIds(): string[] {
    return [...this.compactions.keys()];
  }

  /** Whether the agent is compacting any conversation. */
  get isRunning(): boolean {
    return [...this.compactions.values()].some(({ isRunning }) => isRunning);
  }

  /** Resolves with the agent's answer, or when the compaction is ended here. */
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

  /** Must be called for everything that the agent reports about its work. */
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

  /** Also reports the end of an unknown compaction, because the caller has seen it running. */
  end(sessionId: string, outcome: CompactionOutcome): void {
    const isOver = this.compactions.get(sessionId)?.isRunning === false;
    this.forget(sessionId, outcome);
    if (!isOver) this.deps.reportEnd(sessionId, outcome);
  }

  /** Ends the compaction without reporting it. */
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
