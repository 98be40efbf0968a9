// How the search over past conversations compares texts. The main process finds with these rules, the page marks with
// them: both work on normalised text, in which letter case and the way accents are stored make no difference.

/** Most text is, and needs no more than its lower case. */
const ASCII = /^[\0-\x7f]*$/;

export function normalizeSearchText(value: string): string {
  const lower = value.toLowerCase();
  if (ASCII.test(lower)) return lower;
  return value.normalize('NFC').toLowerCase().replaceAll('i\u0307', 'i').normalize('NFC');
}

const escapeRegExp = (value: string): string => value.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');

const phraseWords = (text: string): string[] => text.split(/\s+/).filter(Boolean);

/** The text with any white space between its words, wherever it stands. */
export const phraseSource = (text: string): string => phraseWords(text).map(escapeRegExp).join('\\s+');

/** Scripts that are written without spaces: their words are found inside longer runs too. */
const CONTINUOUS_SCRIPT = /^[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}]$/u;

function fence(edge: string | undefined): string {
  return edge && CONTINUOUS_SCRIPT.test(edge) ? '\\p{M}' : '[\\p{L}\\p{M}\\p{N}_]';
}

function fencedWord(word: string): string {
  const characters = [...word];
  return `(?<!${fence(characters[0])})${escapeRegExp(normalizeSearchText(word))}(?!${fence(characters.at(-1))})`;
}

/** Finds the text as whole words in normalised text. Of the flags, only "g" and "i" count. */
export function phraseRegExp(text: string, flags = ''): RegExp {
  return new RegExp(phraseWords(text).map(fencedWord).join('\\s+'), `${flags.replace(/[^gi]/g, '')}u`);
}

/** The longest first, so that a longer term wins over a shorter one that begins at the same place. */
export const orderedMatchedTerms = (terms: readonly string[]): string[] =>
  terms.toSorted((a, b) => [...b].length - [...a].length);

/** So much stands before and behind what was found; together they fill a row. */
const LEAD_LENGTH = 40;
const TAIL_LENGTH = 100;

/** A message can be very long, so only this much on either side of the match is looked at. */
const NEARBY_LENGTH = 1000;

const inOneLine = (text: string): string => text.replace(/\s+/g, ' ');

/** An accent never belongs to the character before an ASCII one, so that each piece is normalised as in the whole. */
const PIECES = /[^]{1,1000}[^ -~]*/g;

/** Where the place in the normalised text lies in the text itself, behind all marks of the character before it. */
export function normalizedBoundaryToOriginal(text: string, boundary: number): number {
  let start = 0;
  let left = boundary;
  for (const [piece] of text.matchAll(PIECES)) {
    const { length } = normalizeSearchText(piece);
    if (length > left) return start + boundaryInPiece(piece, left);
    start += piece.length;
    left -= length;
  }
  return start;
}

function boundaryInPiece(piece: string, boundary: number): number {
  let low = 0;
  let high = piece.length;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (normalizeSearchText(piece.slice(0, middle)).length <= boundary) low = middle;
    else high = middle - 1;
  }
  return low;
}

/**
 * One line of the text around the match of the first pattern that it has, or else its beginning. The patterns are for
 * normalised text, and not global.
 */
export function makeSnippet(text: string, patterns: readonly RegExp[]): string {
  const normalized = normalizeSearchText(text);
  const match = patterns.reduce<RegExpExecArray | null>((found, pattern) => found ?? pattern.exec(normalized), null);
  const from = match ? normalizedBoundaryToOriginal(text, match.index) : 0;
  const to = match ? normalizedBoundaryToOriginal(text, match.index + match[0].length) : 0;
  const before = inOneLine(text.slice(Math.max(0, from - NEARBY_LENGTH), from)).trimStart();
  const found = inOneLine(text.slice(from, to));
  const after = inOneLine(text.slice(to, to + NEARBY_LENGTH));
  const line = (before + found + after).trim();
  const start = before.length;
  const end = start + found.length;
  let lead = line.slice(Math.max(0, start - LEAD_LENGTH), start);
  let tail = line.slice(end, end + TAIL_LENGTH);
  // Cut between words where one ends nearby, and never within a character: half a word could be taken for a whole one.
  if (lead.length < start) lead = `…${lead.replace(/^\S{0,20} |^[\uDC00-\uDFFF]/, '')}`;
  if (end + tail.length < line.length) tail = `${tail.replace(/ \S{0,20}$|[\uD800-\uDBFF]$/, '')}…`;
  return lead + line.slice(start, end) + tail;
}
