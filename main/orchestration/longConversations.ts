// Sends a long conversation to the page in parts, starting with its end. The page requests one part at a time, so that
// other events can reach it in between.
import { randomUUID } from 'node:crypto';
import type { EarlierMessages, MainEventOf } from '@/bridge/events';
import type { TranscriptItem } from '@/shared/types/transcript';

/** In characters of JSON. */
const PART_LENGTH = 512 * 1024;

/**
 * Returns the index at which the last part begins. That is a prompt, unless the last turn alone is longer than a part.
 */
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
  /** The messages that the page has not fetched yet, oldest first. Only the latest version of each session is kept. */
  private readonly waiting = new Map<string, { earlierId: string; messages: TranscriptItem[] }>();

  /** Removes everything except the end of the conversation from the event, and keeps the rest for `takePart`. */
  shorten(event: MainEventOf<'loadMessages'>): MainEventOf<'loadMessages'> {
    this.waiting.delete(event.sessionId);
    const start = startOfLastPart(event.messages);
    if (start === 0) return event;
    const earlierId = randomUUID();
    this.waiting.set(event.sessionId, { earlierId, messages: event.messages.slice(0, start) });
    return { ...event, messages: event.messages.slice(start), earlierId };
  }

  /** Returns the part before the last one that the page received, or null if a newer version has been sent since. */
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
