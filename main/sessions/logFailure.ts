// Finds the failure that ended the last turn of an agent's log, and the message to show for it.
import { TURN_ERROR_CLASSIFICATION } from '@/shared/acp/sessionLog';
import { parseTurnErrorData, type TurnError } from '@/shared/types/turnError';
import { isRecord } from '@/shared/utils/unknownValues';
import type { HarnessLogEvent } from './harnessLog';

/** How many lines may separate a failure from the reply that it ended. */
const MAX_PAIR_DISTANCE = 3;

/** What a line contributes: the final error of a reply, nothing, or the start of another turn. */
type LineNote = string | undefined | typeof TURN_BOUNDARY;
const TURN_BOUNDARY = Symbol('turn boundary');

/** Reads events in order. Remembers the last failure, with the lines around it, until a prompt follows. */
export class LastFailure {
  private recent: LineNote[] = [];
  private found: { event: HarnessLogEvent; before: LineNote[]; after: LineNote[] } | undefined;

  add(event: HarnessLogEvent): void {
    const isUser = event.type === 'message' && event.message?.role === 'user';
    const isFailure = event.customType === TURN_ERROR_CLASSIFICATION;
    const note = isUser || isFailure ? TURN_BOUNDARY : finalError(event);
    if (isUser) this.found = undefined;
    else if (isFailure) this.found = { event, before: [...this.recent], after: [] };
    else if (this.found && this.found.after.length < MAX_PAIR_DISTANCE) this.found.after.push(note);
    this.recent.push(note);
    if (this.recent.length > MAX_PAIR_DISTANCE) this.recent.shift();
  }

  turnError(): TurnError | undefined {
    if (!this.found || !isRecord(this.found.event.data)) return undefined;
    const { event, before, after } = this.found;
    const { reason, retryAtMs, rawMessage } = this.found.event.data;
    const ofThisTurn = before.slice(before.lastIndexOf(TURN_BOUNDARY) + 1).reverse();
    const paired = [...ofThisTurn, ...after].find((note) => typeof note === 'string');
    const message = paired ?? visibleRawMessage(rawMessage);
    if (!message) return undefined;
    const data = parseTurnErrorData({ kind: reason, retryAtMs });
    return {
      text: message,
      ...(data && data.kind !== 'auth' && { ...data, kind: data.kind }),
      occurredAt: event.timestamp,
    };
  }
}

/** Returns the error of an assistant line, unless it only says that the agent is retrying. */
function finalError({ type, message }: HarnessLogEvent): string | undefined {
  if (type !== 'message' || message?.role !== 'assistant' || !message.errorMessage) return undefined;
  return /^\s*Retrying/.test(message.errorMessage) ? undefined : message.errorMessage;
}

/** Some providers send errors as a JSON envelope around the readable message. */
function visibleRawMessage(rawMessage: unknown): string | undefined {
  if (typeof rawMessage !== 'string') return undefined;
  if (rawMessage.trimStart().startsWith('{')) {
    try {
      const { error } = JSON.parse(rawMessage) as { error?: unknown };
      if (isRecord(error) && typeof error.message === 'string') return error.message;
    } catch {
      // Not an envelope, so the text itself is the message.
    }
  }
  return rawMessage;
}
