// A long conversation goes to the page in parts, its end first. The page asks for one part after the other, so that
// whatever else happens meanwhile reaches it in between.
import { randomUUID } from 'node:crypto';
import type { EarlierMessages, MainEventOf } from '@/bridge/events';
import type { TranscriptItem } from '@/shared/types/transcript';

/** In characters of JSON. */
const PART_LENGTH = 512 * 1024;
/** Of so many conversations the rest is kept for the page. One that it has left meanwhile is never asked for. */
const MAX_WAITING = 8;

/** Where the last part begins: with a prompt, unless the last turn alone is longer than a part. */
function startOfLastPart(messages: readonly TranscriptItem[]): number {
  let start = messages.length;
  let length = 0;
  for (let index = messages.length - 1; index >= 0; index--) {
    length += JSON.stringify(messages[index]).length;
    if (length > PART_LENGTH && index + 1 < messages.length) return start < messages.length ? start : index + 1;
    if (messages[index]!.type === 'user') start = index;
  }
  return 0;
}

export class LongConversations {
  /** By the ids that the page got, the oldest first. */
  private readonly waiting = new Map<string, TranscriptItem[]>();

  /** Keeps everything but the end of the conversation back. */
  shorten(event: MainEventOf<'loadMessages'>): MainEventOf<'loadMessages'> {
    const start = startOfLastPart(event.messages);
    if (start === 0) return event;
    const earlierId = randomUUID();
    this.waiting.set(earlierId, event.messages.slice(0, start));
    for (const id of [...this.waiting.keys()].slice(0, -MAX_WAITING)) this.waiting.delete(id);
    return { ...event, messages: event.messages.slice(start), earlierId };
  }

  /** The part before the last one that the page got; null when it is not kept any more. */
  takePart(earlierId: string): EarlierMessages | null {
    const rest = this.waiting.get(earlierId);
    if (!rest) return null;
    const start = startOfLastPart(rest);
    const messages = rest.splice(start);
    if (start === 0) this.waiting.delete(earlierId);
    return { messages, hasMore: start > 0 };
  }

  clear(): void {
    this.waiting.clear();
  }
}
