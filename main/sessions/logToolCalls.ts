// The tool calls of a harness log: their ids, which of them got a result, and how long they took. The harness may use
// an id again in another turn, but the page finds calls by id: each gets the number of its assistant line as a prefix.
import type { ChatToolCall } from '@/shared/types/transcript';
import type { HarnessLogEvent } from './harnessLog';

export class LoggedToolCalls {
  /** In milliseconds, by the new ids. */
  readonly durations = new Map<string, number>();

  private readonly calls = new Map<string, { start: number; answered: boolean }>();
  private unanswered = 0;
  /** The new id of each logged one where it came first. */
  private readonly firstOf = new Map<string, string>();
  private assistantLines = 0;
  /** The number of an assistant line by the line's id. */
  private readonly lineNumbers = new Map<string, number>();
  /** The calls of replies that have both thoughts and others. */
  private readonly thoughtful: { thinkCalls: readonly ChatToolCall[]; calls: readonly ChatToolCall[] }[] = [];

  /** Takes every assistant line, also one without calls, and gives its `calls` their new ids. */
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
    if (thinkCalls.length > 0 && calls.length > 0) this.thoughtful.push({ thinkCalls, calls });
  }

  /** The new id of the call that a line names: that of the line's parent, else where the id came first. */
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

  /** Those of the calls that have no result; from here on they count as answered. */
  takeUnanswered(calls: readonly ChatToolCall[] = []): ChatToolCall[] {
    if (this.unanswered === 0) return [];
    return calls.filter(({ id }) => {
      const call = this.calls.get(id);
      if (!call || call.answered) return false;
      this.answer(id, call.start);
      return true;
    });
  }

  /** The log has no times for thoughts: they count as long as the first of the reply's other calls took to answer. */
  measureThinking(): void {
    for (const { thinkCalls, calls } of this.thoughtful) {
      let shortest = Infinity;
      for (const { id } of calls) shortest = Math.min(shortest, this.durations.get(id) ?? Infinity);
      if (shortest < Infinity) for (const { id } of thinkCalls) this.durations.set(id, shortest);
    }
  }
}
