// Finds in a harness log the failure that ended the last turn, and the words in which to tell it.
import { TURN_ERROR_CLASSIFICATION } from '@/shared/acp/sessionLog';
import { parseTurnErrorData, type TurnError } from '@/shared/types/turnError';
import { isRecord } from '@/shared/utils/unknownValues';
import type { HarnessLogEvent } from './harnessLog';

/** How many lines a failure and the reply that it ended may lie apart. */
const MAX_PAIR_DISTANCE = 3;

/** What a line says of a failure: the final error of a reply, nothing, or that another turn begins here. */
type LineNote = string | undefined | typeof TURN_BOUNDARY;
const TURN_BOUNDARY = Symbol('turn boundary');

/** Watches the lines go by for the last failure that no prompt followed, and for the replies around it. */
export class LastFailure {
  private recent: LineNote[] = [];
  private found: { event: HarnessLogEvent; before: LineNote[]; after: LineNote[] } | undefined;

  see(event: HarnessLogEvent): void {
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

/** The error of an assistant line, unless it only says that the harness tries again. */
function finalError({ type, message }: HarnessLogEvent): string | undefined {
  if (type !== 'message' || message?.role !== 'assistant' || !message.errorMessage) return undefined;
  return /^\s*Retrying/.test(message.errorMessage) ? undefined : message.errorMessage;
}

/** Some providers' errors arrive as a JSON envelope around the message that a person can read. */
function visibleRawMessage(rawMessage: unknown): string | undefined {
  if (typeof rawMessage !== 'string') return undefined;
  if (rawMessage.trimStart().startsWith('{')) {
    try {
      const { error } = JSON.parse(rawMessage) as { error?: unknown };
      if (isRecord(error) && typeof error.message === 'string') return error.message;
    } catch {
      // Not an envelope: the text itself is the message.
    }
  }
  return rawMessage;
}
