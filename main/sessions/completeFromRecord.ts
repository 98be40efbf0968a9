// Joins the two accounts of a conversation: the harness's log, and the messages of the session's record.
import type { ChatEntry, ChatMessage, UserChatMessage } from '@/shared/types/transcript';
import { isUserTextMessage, mergeUserAttachments, withAttachments } from './transcript';

interface StoredTurn {
  prompt: UserChatMessage;
  replies: ChatMessage[];
}

/**
 * The log's conversation with the turns of the record that the log does not know, each in its place: a conversation
 * that could not be loaded goes on in a new log, and a crash can come before the harness has written a line. A prompt
 * that the log knows without a reply gets the stored one, and a turn that it knows only up to a tool's result gets
 * the words that came after it.
 *
 * Prompts are told apart by their times, not by their texts, which repeat and which the harness may expand: only one
 * turn runs at a time, so a prompt that the log has stands there before the next one was sent.
 */
export function completeFromRecord(logged: readonly ChatEntry[], stored: readonly ChatMessage[]): ChatEntry[] {
  const turns = splitTurns(stored);
  const prompts = logged.flatMap((entry, index) =>
    isUserTextMessage(entry) ? [{ entry, index, time: entry.timestamp ?? NaN }] : [],
  );
  const missing = new Map<number, ChatMessage[]>();
  const insert = (index: number, messages: readonly ChatMessage[]) => {
    missing.set(index, [...(missing.get(index) ?? []), ...messages]);
  };
  const entries = [...logged];
  /** Old messages without a time: only their place and text can tell which prompt of the log they are. */
  const untimed: ChatMessage[] = [];
  turns.forEach(({ prompt, replies }, turn) => {
    const sentAt = prompt.timestamp;
    if (sentAt === undefined) {
      untimed.push(prompt);
      return;
    }
    const nextSentAt = turns[turn + 1]?.prompt.timestamp ?? Infinity;
    const twin = prompts.find(({ time }) => time >= sentAt && time < nextSentAt);
    if (!twin) {
      const later = logged.findIndex((entry) => 'timestamp' in entry && (entry.timestamp ?? 0) > sentAt);
      insert(later < 0 ? logged.length : later, [prompt, ...replies]);
      return;
    }
    entries[twin.index] = withAttachments(twin.entry, prompt);
    const end = prompts.find(({ time }) => time >= nextSentAt)?.index ?? logged.length;
    if (hasReply(logged, twin.index)) insert(end, unloggedEnd(logged.slice(twin.index, end), replies));
    else insert(twin.index + 1, replies);
  });
  return [...mergeUserAttachments(entries, untimed), undefined].flatMap((entry, index) => [
    ...(missing.get(index) ?? []),
    ...(entry ? [entry] : []),
  ]);
}

function splitTurns(stored: readonly ChatMessage[]): StoredTurn[] {
  const turns: StoredTurn[] = [];
  for (const message of stored) {
    if (isUserTextMessage(message)) turns.push({ prompt: message, replies: [] });
    else turns.at(-1)?.replies.push(message);
  }
  return turns;
}

function hasReply(logged: readonly ChatEntry[], promptIndex: number): boolean {
  for (let index = promptIndex + 1; index < logged.length; index++) {
    const { role } = logged[index]!;
    if (role === 'user') return false;
    if (role === 'assistant' || role === 'tool') return true;
  }
  return false;
}

/** The harness logs a reply when it is complete, so one that was cut off is only on the record. */
function unloggedEnd(loggedTurn: readonly ChatEntry[], replies: readonly ChatMessage[]): ChatMessage[] {
  const last = replies.at(-1);
  const endsWithResult = loggedTurn.findLast(({ role }) => role === 'assistant' || role === 'tool')?.role === 'tool';
  if (!endsWithResult || last?.role !== 'assistant' || !last.content) return [];
  // A turn that is stored while a tool runs ends with the words before that call.
  const lastLogged = loggedTurn.findLast(({ role }) => role === 'assistant');
  return lastLogged?.content?.trim().endsWith(last.content.trim()) ? [] : [last];
}
