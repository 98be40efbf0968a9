// Matches the turns of a session's record with those of the agent's log. Two matching turns are called twins. Either
// side may have turns that the other lacks, texts repeat, and the log's clock may be that of another machine. So order
// and text decide, and the time only breaks ties.
import type { AssistantTranscriptItem, TranscriptItem, UserTranscriptItem } from '@/shared/types/transcript';
import { imageReferenceWireText } from '@/shared/utils/imageReferences';

/** A prompt and its twin in the log count as close if they are no further apart than this. */
const PAIR_TIMESTAMP_TOLERANCE_MS = 10_000;

export interface Turn {
  prompt: UserTranscriptItem;
  replies: readonly TranscriptItem[];
}

/** The features by which turns are compared. */
interface TurnFeatures {
  prompt: UserTranscriptItem;
  /** The prompt as the agent receives it. */
  text: string;
  /** The agent's first text; empty if it wrote none. */
  answer: string;
}

function featuresOf({ prompt, replies }: Turn): TurnFeatures {
  const hasWords = (item: TranscriptItem): item is AssistantTranscriptItem =>
    item.type === 'assistant' && item.content.trim() !== '';
  const answer = replies.find(hasWords)?.content.trim() ?? '';
  return { prompt, text: imageReferenceWireText(prompt.content), answer };
}

/** Whether `logged` is what the agent received for the prompt. Attached files follow the text, each on its own line. */
export function isSentForm(logged: string, { content, attachments }: UserTranscriptItem): boolean {
  const sent = imageReferenceWireText(content);
  return logged === sent || (!!attachments?.length && logged.startsWith(`${sent}\n`));
}

/** Either side may have only the beginning of the answer. */
const isSameAnswer = ({ answer: a }: TurnFeatures, { answer: b }: TurnFeatures): boolean =>
  a !== '' && b !== '' && (a.startsWith(b) || b.startsWith(a));

const timeBetween = ({ prompt: a }: TurnFeatures, { prompt: b }: TurnFeatures): number =>
  a.timestamp === undefined || b.timestamp === undefined ? Infinity : Math.abs(a.timestamp - b.timestamp);

const isClose = (a: TurnFeatures, b: TurnFeatures): boolean => timeBetween(a, b) <= PAIR_TIMESTAMP_TOLERANCE_MS;

const isSameText = (stored: TurnFeatures, logged: TurnFeatures): boolean =>
  logged.text.startsWith(stored.text) && isSentForm(logged.text, stored.prompt);

/** The agent may add text to a prompt, and replaces a command with other text. Such a match needs further evidence. */
function isExpanded(stored: TurnFeatures, logged: TurnFeatures): boolean {
  const isCommand = stored.text.startsWith('/');
  if (isSameAnswer(stored, logged)) return isCommand || logged.text.includes(stored.text);
  if (!isClose(stored, logged)) return false;
  const isAddedTo =
    logged.text.startsWith(stored.text) && !/^[\p{L}\p{N}]/u.test(logged.text.slice(stored.text.length));
  return isAddedTo || (isCommand && !stored.answer && !logged.answer);
}

/** Returns 0 if the two can't be the same turn. The text weighs most, then the answer, then the time. */
function likeness(stored: TurnFeatures, logged: TurnFeatures): number {
  const text = isSameText(stored, logged) ? 8 : isExpanded(stored, logged) ? 4 : 0;
  return text && text + (isSameAnswer(stored, logged) ? 2 : 0) + 1 / (1 + timeBetween(stored, logged) / 1000);
}

/** Maps the index of each stored turn to the index of its twin among the logged turns. Pairs never cross. */
export function pairTurns(storedTurns: readonly Turn[], loggedTurns: readonly Turn[]): Map<number, number> {
  const [stored, logged] = [storedTurns.map(featuresOf), loggedTurns.map(featuresOf)];
  const twins = new Map<number, number>();
  // Most conversations agree completely, so this avoids comparing every turn with every other.
  const agree = (a?: TurnFeatures, b?: TurnFeatures) =>
    a && b && isSameText(a, b) && isSameAnswer(a, b) && isClose(a, b);
  let start = 0;
  for (; agree(stored[start], logged[start]); start++) twins.set(start, start);
  let [nextStored, nextLogged] = [start, start];
  const pairUpTo = (storedEnd: number, loggedEnd: number) => {
    for (const [a, b] of bestPairs(stored.slice(nextStored, storedEnd), logged.slice(nextLogged, loggedEnd)))
      twins.set(nextStored + a, nextLogged + b);
  };
  // The remaining turns are compared only in the sections between turns that occur just once.
  const loggedOnce = uniqueTurns(logged);
  for (const [key, a] of uniqueTurns(stored)) {
    const b = loggedOnce.get(key);
    if (b === undefined || a < nextStored || b < nextLogged) continue;
    pairUpTo(a, b);
    twins.set(a, b);
    [nextStored, nextLogged] = [a + 1, b + 1];
  }
  pairUpTo(stored.length, logged.length);
  return twins;
}

/** Returns the indexes of answered turns that occur only once, in order, by their prompt and answer. */
function uniqueTurns(turns: readonly TurnFeatures[]): Map<string, number> {
  const places = new Map<string, number>();
  const repeated = new Set<string>();
  turns.forEach(({ text, answer }, index) => {
    if (!answer) return;
    const key = `${text}\0${answer}`;
    if (places.has(key)) repeated.add(key);
    else places.set(key, index);
  });
  for (const key of repeated) places.delete(key);
  return places;
}

const [SKIP_STORED, SKIP_LOGGED, PAIR] = [0, 1, 2];

/** Finds the common subsequence with the greatest total likeness. */
function* bestPairs(stored: readonly TurnFeatures[], logged: readonly TurnFeatures[]): Generator<[number, number]> {
  const width = logged.length;
  const steps = new Uint8Array(stored.length * width);
  let below = new Float64Array(width + 1);
  for (let a = stored.length - 1; a >= 0; a--) {
    const row = new Float64Array(width + 1);
    for (let b = width - 1; b >= 0; b--) {
      const like = likeness(stored[a]!, logged[b]!);
      const paired = like > 0 ? like + below[b + 1]! : -1;
      const best = (row[b] = Math.max(below[b]!, row[b + 1]!, paired));
      // Of equal stored turns the last one is paired, because logs lose their beginning, not their end.
      steps[a * width + b] = best === below[b] ? SKIP_STORED : best === paired ? PAIR : SKIP_LOGGED;
    }
    below = row;
  }
  for (let a = 0, b = 0; a < stored.length && b < width;) {
    const step = steps[a * width + b];
    if (step === PAIR) yield [a, b];
    if (step !== SKIP_LOGGED) a++;
    if (step !== SKIP_STORED) b++;
  }
}
