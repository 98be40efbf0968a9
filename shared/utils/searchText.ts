// Text comparison for the search in past conversations and in file names. The main process searches with these rules,
// and the page highlights matches with them. Both work on normalised text, which ignores case, different encodings of
// accents, and whether an apostrophe is typed or printed.

/** Most text is ASCII, and only needs to be converted to lower case. */
const ASCII = /^[\0-\x7f]*$/;

export function normalizeSearchText(value: string): string {
  const lower = value.toLowerCase();
  if (ASCII.test(lower)) return lower;
  return value
    .normalize('NFC')
    .toLowerCase()
    .replace(/i\u0307|ı/g, 'i')
    .replaceAll('’', "'")
    .normalize('NFC');
}

const escapeRegExp = (value: string): string => value.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');

const phraseWords = (text: string): string[] => text.split(/\s+/).filter(Boolean);

/** Source of a pattern that finds the text anywhere, with any white space between its words. */
export const phraseSource = (text: string): string => phraseWords(text).map(escapeRegExp).join('\\s+');

/**
 * Scripts in which a word has no space on either side, or has other words attached to it, such as endings in Korean and
 * the article in Arabic and Hebrew. Such a word also matches inside longer text, and a word of another script may be right
 * next to it. The script extensions (`scx`) add characters that several scripts share, such as "ー", with which many
 * Japanese words end.
 */
const CONTINUOUS =
  '[\\p{scx=Han}\\p{scx=Hiragana}\\p{Script=Katakana}\\p{scx=Hangul}\\p{Script=Thai}\\p{Script=Arabic}\\p{Script=Hebrew}]';

const WORD_CHAR = `(?!${CONTINUOUS})[\\p{L}\\p{M}\\p{N}_]`;
const BEGINS_WITH_WORD_CHAR = new RegExp(`^${WORD_CHAR}`, 'u');

/**
 * Source of a pattern for the characters that would continue a word which begins or ends with `edge`. Only an accent
 * continues a sign, so that "src/" finds "src/main.ts", and "open(" finds "open(file)".
 */
const wordChar = (edge = ''): string => (BEGINS_WITH_WORD_CHAR.test(edge) ? WORD_CHAR : '\\p{M}');

function wholeWord(word: string): string {
  const characters = [...word];
  // "7.15" also finds "v7.15".
  const exceptV = /^\d/.test(word) ? '(?!\\bv)' : '';
  const start = `(?<!${exceptV}${wordChar(characters[0])})`;
  return `${start}${escapeRegExp(normalizeSearchText(word))}(?!${wordChar(characters.at(-1))})`;
}

/** Finds the text as whole words in normalised text. All flags except "g" and "i" are ignored. */
export function phraseRegExp(text: string, flags = ''): RegExp {
  return new RegExp(phraseWords(text).map(wholeWord).join('\\s+'), `${flags.replace(/[^gi]/g, '')}u`);
}

/** Sorts longer terms first, so that they take precedence over shorter terms that start at the same position. */
export const orderedMatchedTerms = (terms: readonly string[]): string[] =>
  terms.toSorted((a, b) => [...b].length - [...a].length);

/** Number of characters to show before and after the match. Together they fill a row. */
const LEAD_LENGTH = 40;
const TAIL_LENGTH = 100;

/** Messages can be very long, so only this many characters on either side of the match are considered. */
const NEARBY_LENGTH = 1000;

const inOneLine = (text: string): string => text.replace(/\s+/g, ' ');

/**
 * Splits text only before ASCII characters. An accent is never separated from its letter, so normalising the pieces
 * gives the same result as normalising the whole text.
 */
const PIECES = /[^]{1,1000}[^ -~]*/g;

/**
 * Converts a position in the normalised text to one in the original text. If the character before it has accents, the
 * result is after them.
 */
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

/** Marks both ends of the match in the text around it. This character is never text, so it is removed from messages. */
const EDGE = '\uFFFF';

const CODE_BLOCK = /```[^]*?(?:```|$)/;
const INLINE_CODE = /`([^`\n]+)`/;
const HEADING_SIGN = /(?<=(?:^|\n)\uFFFF*)#{1,6} /;
/** Bold or italic text, but not what is between the asterisks of formulas, file patterns or arguments. */
const EMPHASIS = /(?<![\w*/])(?<sign>\*\*?)(?![\s/.,;:)])([^*]+)(?<![\s/(])\k<sign>(?![\w*/])/;
/** The end of a table's row, with the line below the header, and the beginning of the next row. */
const ROW_END = /\|[ \t]*\n(?:\|[-:| ]+\|[ \t]*\n)?\|/;
const MARKDOWN = new RegExp(
  [CODE_BLOCK, INLINE_CODE, HEADING_SIGN, EMPHASIS, ROW_END].map(({ source }) => source).join('|'),
  'g',
);

/** Removes the signs that a rendered message doesn't show. Code blocks stay unchanged. */
const withoutMarkdown = (text: string): string =>
  text.replace(MARKDOWN, (found: string, code?: string, _sign?: string, emphasized = '') => {
    if (found.startsWith('|')) return '|';
    return found.startsWith('```') ? found : (code ?? withoutMarkdown(emphasized));
  });

/**
 * Returns one line of text around the match of the first pattern that is found, or the start of the text. The patterns
 * apply to normalised text, and must not be global.
 */
export function makeSnippet(text: string, patterns: readonly RegExp[]): string {
  const normalized = normalizeSearchText(text);
  const match = patterns.reduce<RegExpExecArray | null>((found, pattern) => found ?? pattern.exec(normalized), null);
  const from = match ? normalizedBoundaryToOriginal(text, match.index) : 0;
  const to = match ? normalizedBoundaryToOriginal(text, match.index + match[0].length) : 0;
  const nearby = [
    text.slice(Math.max(0, from - NEARBY_LENGTH), from),
    text.slice(from, to),
    text.slice(to, to + NEARBY_LENGTH),
  ]
    .map((part) => part.replaceAll(EDGE, ''))
    .join(EDGE);
  const [before = '', found = '', after = ''] = inOneLine(withoutMarkdown(nearby)).trimStart().split(EDGE);
  const line = (before + found + after).trim();
  const start = before.length;
  const end = start + found.length;
  let lead = line.slice(Math.max(0, start - LEAD_LENGTH), start);
  let tail = line.slice(end, end + TAIL_LENGTH);
  // Cut between words if one ends nearby: half a word could be mistaken for a whole one. Never cut within a character.
  if (lead.length < start) lead = `…${lead.replace(/^\S{0,20} |^[\uDC00-\uDFFF]/, '')}`;
  if (end + tail.length < line.length) tail = `${tail.replace(/ \S{0,20}$|[\uD800-\uDBFF]$/, '')}…`;
  return lead + line.slice(start, end) + tail;
}
