// Joins the two accounts of a conversation: the harness's log, and the messages of the session's record.
import type { ChatEntry, ChatMessage, UserChatMessage } from '@/shared/types/transcript';
import { bareToolCallId } from '@/shared/utils/toolCallIds';
import { pairTurns } from './pairTurns';
import { isUserTextMessage, withAttachments } from './transcript';

interface PlacedTurn<Entry> {
  prompt: UserChatMessage;
  replies: Entry[];
  /** Where the prompt stands in its conversation. */
  index: number;
}

/**
 * The log's conversation with the turns of the record that the log does not know, each in its place: a conversation
 * that could not be loaded goes on in a new log, and a crash can come before the harness has written a line. A prompt
 * that the log knows without a reply gets the stored one, and a turn that it knows only up to a tool's result gets
 * the words that came after it.
 */
export function completeFromRecord(logged: readonly ChatEntry[], stored: readonly ChatMessage[]): ChatEntry[] {
  const storedTurns = splitTurns(stored);
  const loggedTurns = splitTurns(logged);
  const twins = pairTurns(storedTurns, loggedTurns);
  const places = placeTurns(storedTurns, loggedTurns, twins);
  /** What a log has before its first prompt belongs to that turn. */
  const startOf = (place: number) => (place === 0 ? 0 : (loggedTurns[place]?.index ?? logged.length));
  const missing = new Map<number, ChatMessage[]>();
  const insert = (index: number, messages: readonly ChatMessage[]) => {
    missing.set(index, [...(missing.get(index) ?? []), ...messages]);
  };
  const entries = [...logged];
  storedTurns.forEach(({ prompt, replies }, turn) => {
    const place = places[turn]!;
    if (!twins.has(turn)) return insert(startOf(place), [prompt, ...replies]);
    const twin = loggedTurns[place]!;
    entries[twin.index] = withAttachments(twin.prompt, prompt);
    // Steers are prompts to the log, so the turn lasts until the next stored one.
    const end = startOf(places[turn + 1] ?? loggedTurns.length);
    for (const [index, result] of resultsWithDiffs(logged.slice(twin.index, end), replies))
      entries[twin.index + index] = result;
    if (hasReply(logged, twin.index)) insert(end, unloggedEnd(logged.slice(twin.index, end), replies));
    else insert(twin.index + 1, replies);
  });
  return [...entries, undefined].flatMap((entry, index) => [...(missing.get(index) ?? []), ...(entry ? [entry] : [])]);
}

function splitTurns<Entry extends ChatEntry>(entries: readonly Entry[]): PlacedTurn<Entry>[] {
  const turns: PlacedTurn<Entry>[] = [];
  entries.forEach((entry, index) => {
    if (isUserTextMessage(entry)) turns.push({ prompt: entry, replies: [], index });
    else turns.at(-1)?.replies.push(entry);
  });
  return turns;
}

/**
 * For each stored turn, the logged one that it is or that it stands before. One without a twin stays between the twins
 * of its neighbours; among the prompts that only the log has there, its time decides, and without one it is the older.
 */
function placeTurns(
  stored: readonly PlacedTurn<ChatEntry>[],
  logged: readonly PlacedTurn<ChatEntry>[],
  twins: ReadonlyMap<number, number>,
): number[] {
  const paired = new Set(twins.values());
  let next = 0;
  return stored.map(({ prompt: { timestamp = -Infinity } }, turn) => {
    const twin = twins.get(turn);
    if (twin !== undefined) {
      next = twin + 1;
      return twin;
    }
    while (next < logged.length && !paired.has(next) && (logged[next]!.prompt.timestamp ?? 0) <= timestamp) next++;
    return next;
  });
}

/**
 * A log holds no diffs: the results of a logged turn that the record has some for, each after its place in the turn.
 * Ids can repeat, so one counts only in its own turn, and only where it names a single call there.
 */
function* resultsWithDiffs(
  loggedTurn: readonly ChatEntry[],
  replies: readonly ChatMessage[],
): Generator<[number, ChatEntry]> {
  for (const stored of replies) {
    if (stored.role !== 'tool' || !stored.diffs) continue;
    const [result, ...others] = loggedTurn.filter(
      (entry) => entry.role === 'tool' && bareToolCallId(entry.tool_call_id) === stored.tool_call_id,
    );
    if (result?.role === 'tool' && others.length === 0)
      yield [loggedTurn.indexOf(result), { ...result, diffs: stored.diffs }];
  }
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
  // A turn that is stored while a tool runs ends with the words before that call. And it may be followed by others that
  // only the log has, as those of a terminal.
  const words = last.content.trim();
  // One that was lost sight of may have gone on.
  const isLogged = loggedTurn.some(({ role, content }) => {
    const text = role === 'assistant' ? content?.trim() : undefined;
    return text?.endsWith(words) || text?.startsWith(words);
  });
  return isLogged ? [] : [last];
}
