// Extracts the status records that an agent prints into its terminal, and removes them from the displayed text.
import { OSC_PREFIX, OSC_TERMINATOR } from '@/shared/acp/agentLifecycle';
import { type AgentStatus, AgentStatusSchema } from '@/shared/types/agentStatus';

/** Records are far shorter than this. Longer text without an end is not a record, and must not hold back the output. */
const MAX_CARRY = 64 * 1024;

export interface ExtractedStatuses {
  statuses: AgentStatus[];
  /** An incomplete record at the end; pass it as `carry` together with the next output. */
  remaining: string;
  /** The output without the records. */
  stripped: string;
}

export function extractOsc777Statuses(data: string, carry: string): ExtractedStatuses {
  const statuses: AgentStatus[] = [];
  let stripped = '';
  const endWith = (tail: string): ExtractedStatuses =>
    tail.length > MAX_CARRY
      ? { statuses, remaining: '', stripped: stripped + tail }
      : { statuses, remaining: tail, stripped };

  // The carry is a record without its end, so search only the new text for the end.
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

/** Returns how many characters at the end may be the beginning of a record. */
function beginningAtEnd(text: string, from: number): number {
  const tail = text.slice(Math.max(from, text.length - OSC_PREFIX.length + 1));
  // The first character of the prefix occurs in it only once, so the last occurrence is the only candidate.
  const start = tail.lastIndexOf(OSC_PREFIX.charAt(0));
  return start >= 0 && OSC_PREFIX.startsWith(tail.slice(start)) ? tail.length - start : 0;
}

/** Any program can print such a sequence, so an invalid one is ignored without a message. */
function readStatus(payload: string): AgentStatus | undefined {
  try {
    return AgentStatusSchema.parse(JSON.parse(Buffer.from(payload, 'base64').toString('utf8')));
  } catch {
    return undefined;
  }
}
