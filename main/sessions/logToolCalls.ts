// The tool calls of an agent's log: their ids, which of them have a result, and how long they took. The agent may reuse
// an id in another turn, but the page finds calls by id. So each call gets a new id, which contains the number of its
// assistant line and the logged id.
import type { ChatToolCall } from '@/shared/types/transcript';
import type { HarnessLogEvent } from './harnessLog';

export class LoggedToolCalls {
  /** Durations in milliseconds, by new id. */
  readonly durations = new Map<string, number>();

  private readonly calls = new Map<string, { start: number; answered: boolean }>();
  private unanswered = 0;
  /** For each logged id, the new id of the first call that had it. */
  private readonly firstOf = new Map<string, string>();
  private assistantLines = 0;
  /** The numbers of the assistant lines, by line id. */
  private readonly lineNumbers = new Map<string, number>();
  /** The replies with both thoughts and tool calls. Thoughts are stored as calls too (`thinkCalls`). */
  private readonly repliesWithThoughts: { thinkCalls: readonly ChatToolCall[]; calls: readonly ChatToolCall[] }[] = [];

  /**
   * Gives the `calls` their new ids. Must be called for every assistant line, even one without calls, because the lines
   * are counted.
   */
  addReply(
    lineId: string | undefined,
    start: number,
    calls: readonly ChatToolCall[],
    thinkCalls: readonly ChatToolCall[],
  ): void {
    const line = this.assistantLines++;
    if (lineId) this.lineNumbers.set(lineId, line);
    for (const call of calls) {
      const id = `loaded-${line}-${call.id}`;
      if (!this.firstOf.has(call.id)) this.firstOf.set(call.id, id);
      if (!this.calls.has(id)) this.unanswered++;
      this.calls.set(id, { start, answered: false });
      call.id = id;
    }
    if (thinkCalls.length > 0 && calls.length > 0) this.repliesWithThoughts.push({ thinkCalls, calls });
  }

  /**
   * Returns the new id of the call that a line refers to by its logged id: the call in the line's parent, or else the
   * first one with that id.
   */
  idFor({ parentId = '' }: HarnessLogEvent, loggedId: string): string | undefined {
    const ofParent = `loaded-${this.lineNumbers.get(parentId)}-${loggedId}`;
    return this.calls.has(ofParent) ? ofParent : this.firstOf.get(loggedId);
  }

  answer(id: string, at: number): void {
    const call = this.calls.get(id);
    if (!call) return;
    if (!call.answered) this.unanswered--;
    call.answered = true;
    if (at > call.start) this.durations.set(id, at - call.start);
  }

  /** Returns those of the calls that have no result, and marks them as answered. */
  takeUnanswered(calls: readonly ChatToolCall[] = []): ChatToolCall[] {
    if (this.unanswered === 0) return [];
    return calls.filter(({ id }) => {
      const call = this.calls.get(id);
      if (!call || call.answered) return false;
      this.answer(id, call.start);
      return true;
    });
  }

  /** The log has no times for thoughts, so a thought gets the duration of the fastest tool call in the same reply. */
  measureThinking(): void {
    for (const { thinkCalls, calls } of this.repliesWithThoughts) {
      let shortest = Infinity;
      for (const { id } of calls) shortest = Math.min(shortest, this.durations.get(id) ?? Infinity);
      if (shortest < Infinity) for (const { id } of thinkCalls) this.durations.set(id, shortest);
    }
  }
}
