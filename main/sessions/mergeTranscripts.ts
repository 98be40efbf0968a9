// Merges the two versions of a conversation: the agent's log and the session's record. An item that is in both keeps
// the log's values, and the record fills in what the log lacks. An item that only the record has is inserted where it
// belongs.
import type { Session } from '@/shared/types/session';
import type { ToolTranscriptItem, TranscriptItem, UserTranscriptItem } from '@/shared/types/transcript';
import { bareToolCallId } from '@/shared/utils/toolCallIds';
import { isSentForm, pairTurns, type Turn } from './pairTurns';
import { thoughtId } from './parseSessionLog';

interface PlacedTurn extends Turn {
  /** The prompt's index in its conversation. */
  index: number;
}

/**
 * Removes the prompts that were returned to the composer. A turn in which the agent has said or done anything is kept,
 * so that nothing is lost.
 */
export function withoutTakenBack(
  logged: readonly TranscriptItem[],
  takenBack: Session['takenBack'] = [],
): readonly TranscriptItem[] {
  const isTakenBack = ({ prompt: { timestamp = NaN }, replies }: Turn) =>
    takenBack.some(({ from, to }) => timestamp >= from && timestamp <= to) &&
    replies.every((item) => !callId(item) && isEmpty(wordsOf(item)));
  const gone = new Set(
    splitTurns(logged)
      .filter(isTakenBack)
      .flatMap(({ prompt, replies }) => [prompt, ...replies]),
  );
  return logged.filter((item) => !gone.has(item));
}

/**
 * The log may lack whole turns: a conversation that could not be loaded continues in a new log, and the agent may crash
 * before it has written a line.
 */
export function mergeTranscripts(
  logged: readonly TranscriptItem[],
  stored: readonly TranscriptItem[],
): TranscriptItem[] {
  const storedTurns = splitTurns(stored);
  const loggedTurns = splitTurns(logged);
  const twins = pairTurns(storedTurns, loggedTurns);
  const places = placeTurns(storedTurns, loggedTurns, twins);
  /** Anything in the log before its first prompt belongs to the first turn. */
  const startOf = (place: number) => (place === 0 ? 0 : (loggedTurns[place]?.index ?? logged.length));
  const joined: TranscriptItem[] = [];
  let taken = 0;
  const takeUntil = (end: number) => {
    for (; taken < end; taken++) joined.push(logged[taken]!);
  };
  storedTurns.forEach(({ prompt, replies }, turn) => {
    const place = places[turn]!;
    if (!twins.has(turn)) {
      takeUntil(startOf(place));
      joined.push(prompt, ...replies);
      return;
    }
    const twin = loggedTurns[place]!;
    takeUntil(twin.index);
    // The log contains steers as prompts, so the turn lasts until the next stored prompt.
    const end = startOf(places[turn + 1] ?? loggedTurns.length);
    joined.push(joinPrompt(twin.prompt, prompt), ...joinReplies(logged.slice(twin.index + 1, end), replies));
    taken = end;
  });
  takeUntil(logged.length);
  return joined;
}

/** Whether the log ends with the turn before the last prompt, so that the agent never received that prompt. */
export function lacksLastPrompt(logged: readonly TranscriptItem[], stored: readonly TranscriptItem[]): boolean {
  const [storedTurns, loggedTurns] = [splitTurns(stored), splitTurns(logged)];
  const last = storedTurns.length - 1;
  const twins = pairTurns(storedTurns, loggedTurns);
  return !twins.has(last) && twins.get(last - 1) === loggedTurns.length - 1 && storedTurns[last]!.replies.length === 0;
}

function splitTurns(items: readonly TranscriptItem[]): PlacedTurn[] {
  const turns: (PlacedTurn & { replies: TranscriptItem[] })[] = [];
  items.forEach((item, index) => {
    if (item.type === 'user') turns.push({ prompt: item, replies: [], index });
    else turns.at(-1)?.replies.push(item);
  });
  return turns;
}

/**
 * Returns, for each stored turn, the index of its twin (the same turn in the log). A turn without a twin gets the index
 * of the logged turn before which it is inserted: between the twins of its neighbours and, if the log has other prompts
 * there, at the position that matches its time, or first if it has no time.
 */
function placeTurns(
  stored: readonly PlacedTurn[],
  logged: readonly PlacedTurn[],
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

/** True for an absent value, a blank text, and a list or record without fields. */
function isEmpty(value: unknown): boolean {
  if (typeof value === 'string') return value.trim() === '';
  return value === undefined || (typeof value === 'object' && Object.keys(value ?? {}).length === 0);
}

/** Keeps the log's values, and takes the record's where the log has none. */
function joinItem<Item extends TranscriptItem>(logged: Item, stored: Item): Item {
  const joined = { ...logged };
  for (const field in stored) if (isEmpty(joined[field])) joined[field] = stored[field];
  return joined;
}

/** Shows the prompt as the user wrote it: in the log, the attached files are part of its text. */
const joinPrompt = (logged: UserTranscriptItem, stored: UserTranscriptItem): UserTranscriptItem => ({
  ...joinItem(logged, stored),
  content: isSentForm(logged.content, stored) ? stored.content : logged.content,
});

function joinReply(logged: TranscriptItem, stored: TranscriptItem): TranscriptItem {
  if (logged.type !== 'tool' || stored.type !== 'tool') return joinItem(logged, stored);
  // A call without a result in the log counts as failed there, even if it succeeded.
  const { success: _unknown, ...unanswered } = logged;
  const durationMs = stored.durationMs ?? logged.durationMs;
  return {
    ...joinItem(logged.timestamp === undefined ? unanswered : logged, stored),
    // The record has the measured time. For thoughts, the log only allows a guess.
    ...(durationMs !== undefined && { durationMs }),
  };
}

const isThought = (item: TranscriptItem): item is ToolTranscriptItem & { name: 'think' } =>
  item.type === 'tool' && item.name === 'think';
/** Undefined for an item that is not a tool call. */
const callId = (item: TranscriptItem): string | undefined =>
  item.type === 'tool' && !isThought(item) ? bareToolCallId(item.id) : undefined;

/** The text of a reply or a thought. */
const wordsOf = (item: TranscriptItem): string =>
  item.type === 'assistant' ? item.content : isThought(item) ? item.result : '';

/**
 * Joins the replies of one turn. The agent logs only complete replies, so a reply that was cut off is only in the
 * record.
 */
function joinReplies(logged: readonly TranscriptItem[], stored: readonly TranscriptItem[]): TranscriptItem[] {
  const twins = findTwins(logged, stored);
  const joined = new Set(twins);
  const items = [...logged];
  const added = new Map<number, TranscriptItem[]>();
  let next = 0;
  /**
   * Returns the position for an item that only the record has: where the log has no reply after a prompt or a call, or
   * else after the last item that both have. Returns undefined for text if the log has a reply there that the record
   * lacks: both are the same reply, and the log has all of it.
   */
  const placeFor = (item: TranscriptItem): number | undefined => {
    let last: 'break' | 'shared reply' | 'unknown reply' =
      next === 0 || callId(logged[next - 1]!) ? 'break' : 'shared reply';
    let found: number | undefined;
    for (let place = next; ; place++) {
      const other = logged[place];
      const isEnd = !other || joined.has(place);
      if (isEnd || other.type === 'user') {
        if (last === 'break') return place;
        if (last === 'shared reply' || callId(item)) found ??= place;
        if (isEnd) return found;
      }
      if (other.type === 'user' || callId(other)) last = 'break';
      else if (!isEmpty(wordsOf(other))) last = 'unknown reply';
    }
  };
  stored.forEach((item, index) => {
    const twin = twins[index];
    if (twin === AMBIGUOUS) return;
    if (twin !== undefined) {
      items[twin] = joinReply(items[twin]!, item);
      next = Math.max(next, twin + 1);
      return;
    }
    const place = placeFor(item);
    if (place !== undefined) added.set(place, [...(added.get(place) ?? []), item]);
  });
  return [...items, undefined].flatMap((item, place) => [...(added.get(place) ?? []), ...(item ? [item] : [])]);
}

/** Marks a call whose id occurs twice in its turn, so that the id doesn't say which call is meant. */
const AMBIGUOUS = -1;

/** The index of each call of a turn, by the id that the agent gave it. */
function placesOfCalls(items: readonly TranscriptItem[]): Map<string, number> {
  const places = new Map<string, number>();
  items.forEach((item, place) => {
    const id = callId(item);
    if (id) places.set(id, places.has(id) ? AMBIGUOUS : place);
  });
  return places;
}

/** For each stored reply, the index of its twin in the log. The twin of a text is usually between the same two calls. */
function findTwins(logged: readonly TranscriptItem[], stored: readonly TranscriptItem[]): (number | undefined)[] {
  const [loggedCalls, storedCalls] = [placesOfCalls(logged), placesOfCalls(stored)];
  const anchors = new Set([...storedCalls.keys()].map((id) => loggedCalls.get(id)));
  let start = 0;
  return stored.map((item) => {
    const id = callId(item);
    if (id) {
      const place = loggedCalls.get(id);
      if (place === undefined) return undefined;
      start = Math.max(start, place + 1);
      return storedCalls.get(id) === AMBIGUOUS ? AMBIGUOUS : place;
    }
    for (let place = start; place < logged.length && !anchors.has(place); place++)
      if (isSameReply(logged[place]!, item)) return place;
    // The log has the text of a reply before its calls, even if the agent wrote it after them.
    const place = logged.findIndex((other) => hasSameId(other, item) && isSameText(other, item));
    return place < 0 ? undefined : place;
  });
}

function hasSameId(logged: TranscriptItem, stored: TranscriptItem): boolean {
  if (isThought(logged) && isThought(stored)) return logged.id === thoughtId(stored.id, 0);
  if (logged.type !== 'assistant' || stored.type !== 'assistant') return false;
  return logged.messageId !== undefined && logged.messageId === stored.messageId;
}

const isSameReply = (logged: TranscriptItem, stored: TranscriptItem): boolean =>
  hasSameId(logged, stored) || (logged.type === stored.type && isSameText(logged, stored));

/** Either side may have only part of the text, if the application lost the connection to the agent. */
function isSameText(logged: TranscriptItem, stored: TranscriptItem): boolean {
  const words = [logged, stored].map(wordsOf);
  if (words[0] === words[1]) return words[0] !== '';
  const [a = '', b = ''] = words.map((text) => text.replace(/\s+/g, ''));
  return a !== '' && b !== '' && (a.includes(b) || b.includes(a));
}
