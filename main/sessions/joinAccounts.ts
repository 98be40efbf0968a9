// Joins the two accounts of a conversation: the harness's log, and the session's record. What both tell of is one item,
// with the log's values where the log has any. What only the record has takes its place among the rest.
import type { Session } from '@/shared/types/session';
import type { ToolTranscriptItem, TranscriptItem, UserTranscriptItem } from '@/shared/types/transcript';
import { bareToolCallId } from '@/shared/utils/toolCallIds';
import { isSentForm, pairTurns, type Turn } from './pairTurns';
import { thoughtId } from './parseSessionLog';

interface PlacedTurn extends Turn {
  /** Where the prompt stands in its conversation. */
  index: number;
}

/**
 * The log without the prompts that went back to the composer. Their agent had not said a word; one that has may have done
 * something, and stays.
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
 * The log may lack whole turns: a conversation that could not be loaded goes on in a new log, and a crash can come
 * before the harness has written a line.
 */
export function joinAccounts(logged: readonly TranscriptItem[], stored: readonly TranscriptItem[]): TranscriptItem[] {
  const storedTurns = splitTurns(stored);
  const loggedTurns = splitTurns(logged);
  const twins = pairTurns(storedTurns, loggedTurns);
  const places = placeTurns(storedTurns, loggedTurns, twins);
  /** What a log has before its first prompt belongs to that turn. */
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
    // Steers are prompts to the log, so the turn lasts until the next stored one.
    const end = startOf(places[turn + 1] ?? loggedTurns.length);
    joined.push(joinPrompt(twin.prompt, prompt), ...joinReplies(logged.slice(twin.index + 1, end), replies));
    taken = end;
  });
  takeUntil(logged.length);
  return joined;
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
 * For each stored turn, the logged one that it is or that it stands before. One without a twin stays between the twins
 * of its neighbours; among the prompts that only the log has there, its time decides, and without one it is the older.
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

/** Whether there is nothing to show or to join: no value, no words, no members. */
function isEmpty(value: unknown): boolean {
  if (typeof value === 'string') return value.trim() === '';
  return value === undefined || (typeof value === 'object' && Object.keys(value ?? {}).length === 0);
}

/** The log's values, and the record's where the log has none. */
function joinItem<Item extends TranscriptItem>(logged: Item, stored: Item): Item {
  const joined = { ...logged };
  for (const field in stored) if (isEmpty(joined[field])) joined[field] = stored[field];
  return joined;
}

/** As the user wrote it: to the harness the attached files are a part of the text. */
const joinPrompt = (logged: UserTranscriptItem, stored: UserTranscriptItem): UserTranscriptItem => ({
  ...joinItem(logged, stored),
  content: isSentForm(logged.content, stored) ? stored.content : logged.content,
});

function joinReply(logged: TranscriptItem, stored: TranscriptItem): TranscriptItem {
  if (logged.type !== 'tool' || stored.type !== 'tool') return joinItem(logged, stored);
  // Without an answer in the log, a call has failed there whatever became of it.
  const { success: _unknown, ...unanswered } = logged;
  const durationMs = stored.durationMs ?? logged.durationMs;
  return {
    ...joinItem(logged.timestamp === undefined ? unanswered : logged, stored),
    // The record has the time that was measured; for thoughts the log has only a guess.
    ...(durationMs !== undefined && { durationMs }),
  };
}

const isThought = (item: TranscriptItem): item is ToolTranscriptItem & { name: 'think' } =>
  item.type === 'tool' && item.name === 'think';
/** The bare id of a call, and nothing for what is none. */
const callId = (item: TranscriptItem): string | undefined =>
  item.type === 'tool' && !isThought(item) ? bareToolCallId(item.id) : undefined;

/** The words of a reply or a thought. */
const wordsOf = (item: TranscriptItem): string =>
  item.type === 'assistant' ? item.content : isThought(item) ? item.result : '';

/**
 * The replies of one turn. The harness logs a reply when it is complete, so one that was cut off is only on the record.
 */
function joinReplies(logged: readonly TranscriptItem[], stored: readonly TranscriptItem[]): TranscriptItem[] {
  const twins = findTwins(logged, stored);
  const joined = new Set(twins);
  const items = [...logged];
  const added = new Map<number, TranscriptItem[]>();
  let next = 0;
  /**
   * Where an item goes that only the record has: before the next one that both have, or before the next steer. There is no
   * place for words where the log ends with others, which are then the same reply as a whole.
   */
  const placeFor = (item: TranscriptItem): number | undefined => {
    let endsWithWords = false;
    for (let place = next; ; place++) {
      const other = logged[place];
      const isLast = !other || joined.has(place);
      if (isLast || other.type === 'user') {
        if (!endsWithWords || callId(item)) return place;
        if (isLast) return undefined;
      }
      if (other.type === 'user' || callId(other)) endsWithWords = false;
      else if (!isEmpty(wordsOf(other))) endsWithWords = true;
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

/** For a call whose id the turn uses twice: it names none of them. */
const AMBIGUOUS = -1;

/** By their bare ids, where the calls of a turn are. */
function placesOfCalls(items: readonly TranscriptItem[]): Map<string, number> {
  const places = new Map<string, number>();
  items.forEach((item, place) => {
    const id = callId(item);
    if (id) places.set(id, places.has(id) ? AMBIGUOUS : place);
  });
  return places;
}

/** For each stored reply, the place of the logged one that it is. Words are looked for between the calls around them. */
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
    return undefined;
  });
}

function isSameReply(logged: TranscriptItem, stored: TranscriptItem): boolean {
  if (logged.type === 'assistant' && stored.type === 'assistant')
    return (logged.messageId !== undefined && logged.messageId === stored.messageId) || isSameText(logged, stored);
  if (!isThought(logged) || !isThought(stored)) return false;
  return logged.id === thoughtId(stored.id, 0) || isSameText(logged, stored);
}

/** Either side may have only a part: an agent that was lost sight of may have gone on. */
function isSameText(logged: TranscriptItem, stored: TranscriptItem): boolean {
  const words = [logged, stored].map(wordsOf);
  if (words[0] === words[1]) return words[0] !== '';
  const [a = '', b = ''] = words.map((text) => text.replace(/\s+/g, ''));
  return a !== '' && b !== '' && (a.includes(b) || b.includes(a));
}
