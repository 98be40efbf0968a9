// Finds what an agent in a terminal tells of itself, and takes it out of the text that the terminal shows.
import { OSC_PREFIX, OSC_TERMINATOR } from '@/shared/acp/agentLifecycle';
import { type AgentStatus, AgentStatusSchema } from '@/shared/types/agentStatus';

/** A record is far shorter: what has no end by then is none, and must not hold back the terminal's output. */
const MAX_CARRY = 64 * 1024;

export interface ExtractedStatuses {
  statuses: AgentStatus[];
  /** Held back until more output tells what it is; to be given as `carry` with that. */
  remaining: string;
  /** To be shown. */
  stripped: string;
}

export function extractOsc777Statuses(data: string, carry: string): ExtractedStatuses {
  const statuses: AgentStatus[] = [];
  let stripped = '';
  const endWith = (tail: string): ExtractedStatuses =>
    tail.length > MAX_CARRY
      ? { statuses, remaining: '', stripped: stripped + tail }
      : { statuses, remaining: tail, stripped };

  // A carry as long as the prefix is a record without its end, which only the new text can hold.
  if (carry.length >= OSC_PREFIX.length && !data.includes(OSC_TERMINATOR)) return endWith(carry + data);
  const text = carry + data;
  let position = 0;
  for (;;) {
    const start = text.indexOf(OSC_PREFIX, position);
    if (start < 0) {
      const shownEnd = text.length - beginningAtEnd(text, position);
      stripped += text.slice(position, shownEnd);
      return endWith(text.slice(shownEnd));
    }
    stripped += text.slice(position, start);
    const end = text.indexOf(OSC_TERMINATOR, start + OSC_PREFIX.length);
    if (end < 0) return endWith(text.slice(start));
    const status = readStatus(text.slice(start + OSC_PREFIX.length, end));
    if (status) statuses.push(status);
    position = end + OSC_TERMINATOR.length;
  }
}

/** How many of the last characters may be the beginning of a record. */
function beginningAtEnd(text: string, from: number): number {
  const tail = text.slice(Math.max(from, text.length - OSC_PREFIX.length + 1));
  // The prefix has its first character only once.
  const start = tail.lastIndexOf(OSC_PREFIX.charAt(0));
  return start >= 0 && OSC_PREFIX.startsWith(tail.slice(start)) ? tail.length - start : 0;
}

/** Anybody can print such a sequence, so one that makes no sense is nothing to report. */
function readStatus(payload: string): AgentStatus | undefined {
  try {
    return AgentStatusSchema.parse(JSON.parse(Buffer.from(payload, 'base64').toString('utf8')));
  } catch {
    return undefined;
  }
}
