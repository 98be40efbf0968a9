// A long conversation goes to the page in parts, its end first. The page asks for one part after the other, so that
// whatever else happens meanwhile reaches it in between.
import { randomUUID } from 'node:crypto';
import type { EarlierMessages, MainEventOf } from '@/bridge/events';
import type { TranscriptItem } from '@/shared/types/transcript';

/** In characters of JSON. */
const PART_LENGTH = 512 * 1024;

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
  /** What the page has not fetched yet, the oldest messages first. By session, whose newest version is all that counts. */
  private readonly waiting = new Map<string, { earlierId: string; messages: TranscriptItem[] }>();

  /** Keeps everything but the end of the conversation back. */
  shorten(event: MainEventOf<'loadMessages'>): MainEventOf<'loadMessages'> {
    this.waiting.delete(event.sessionId);
    const start = startOfLastPart(event.messages);
    if (start === 0) return event;
    const earlierId = randomUUID();
    this.waiting.set(event.sessionId, { earlierId, messages: event.messages.slice(0, start) });
    return { ...event, messages: event.messages.slice(start), earlierId };
  }

  /** The part before the last one that the page got; null when a newer version has been sent since. */
  takePart(earlierId: string): EarlierMessages | null {
    for (const [sessionId, rest] of this.waiting) {
      if (rest.earlierId !== earlierId) continue;
      const start = startOfLastPart(rest.messages);
      const messages = rest.messages.splice(start);
      if (start === 0) this.waiting.delete(sessionId);
      return { messages, hasMore: start > 0 };
    }
    return null;
  }

  clear(): void {
    this.waiting.clear();
  }
}
