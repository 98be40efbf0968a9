// The tool calls of an agent's log: their ids, which of them have a result, and how long they took. The agent may reuse
// an id in another turn, but the page finds calls by id. So each call gets a new id, which contains the number of its
// assistant line and the logged id.
import type { ChatToolCall } from '@/shared/types/transcript';
import type { HarnessLogEvent } from './harnessLog';

interface LoggedCall {
  id: string;
  start: number;
  isAnswered: boolean;
  /** The command continues in the background, and the log doesn't say yet how it ended. */
  isInBackground: boolean;
}

export class LoggedToolCalls {
  /** Durations in milliseconds, by new id. */
  readonly durations = new Map<string, number>();

  private readonly calls = new Map<string, LoggedCall>();
  private unanswered = 0;
  /** All calls that had the same id in the log, in order. */
  private readonly byLoggedId = new Map<string, LoggedCall[]>();
  private assistantLines = 0;
  /** For each line, by its id, the number of the assistant line that it follows, or its own if it is one. */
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
      if (!this.calls.has(id)) {
        const added = { id, start, isAnswered: false, isInBackground: false };
        this.calls.set(id, added);
        this.unanswered++;
        const sameId = this.byLoggedId.get(call.id);
        if (sameId) sameId.push(added);
        else this.byLoggedId.set(call.id, [added]);
      }
      call.id = id;
    }
    if (thinkCalls.length > 0 && calls.length > 0) this.repliesWithThoughts.push({ thinkCalls, calls });
  }

  /** Must be called for every line, because other lines may be between a call and its result. */
  addLine({ id, parentId = '' }: HarnessLogEvent): void {
    const line = this.lineNumbers.get(parentId);
    if (id && line !== undefined) this.lineNumbers.set(id, line);
  }

  /**
   * Returns the new id of the call that a line refers to by its logged id: the call in the assistant line that it
   * follows, or else the latest one with that id, if possible one that has no result yet.
   */
  idFor({ parentId = '' }: HarnessLogEvent, loggedId: string): string | undefined {
    const ofParent = `loaded-${this.lineNumbers.get(parentId)}-${loggedId}`;
    return this.calls.has(ofParent) ? ofParent : this.latest(loggedId, ({ isAnswered }) => !isAnswered);
  }

  /** Returns the latest call with this id that matches, or else the latest one with this id. */
  private latest(loggedId: string, matches: (call: LoggedCall) => boolean): string | undefined {
    const calls = this.byLoggedId.get(loggedId);
    return (calls?.findLast(matches) ?? calls?.at(-1))?.id;
  }

  answer(id: string, at: number, isInBackground = false): void {
    const call = this.calls.get(id);
    if (!call) return;
    if (!call.isAnswered) this.unanswered--;
    call.isAnswered = true;
    call.isInBackground = isInBackground;
    if (at > call.start) this.durations.set(id, at - call.start);
  }

  /** Returns the new id of the background command that has ended. */
  endInBackground(loggedId: string): string {
    const id = this.latest(loggedId, ({ isInBackground }) => isInBackground) ?? loggedId;
    const call = this.calls.get(id);
    if (call) call.isInBackground = false;
    return id;
  }

  /** Returns those of the calls that have no result, and marks them as answered. */
  takeUnanswered(calls: readonly ChatToolCall[] = []): ChatToolCall[] {
    if (this.unanswered === 0) return [];
    return calls.filter(({ id }) => {
      const call = this.calls.get(id);
      if (!call || call.isAnswered) return false;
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
