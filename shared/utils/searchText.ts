// How the search over past conversations compares texts. The main process finds with these rules, the page marks with
// them: both work on normalised text, in which letter case and the way accents are stored make no difference.

export const normalizeSearchText = (value: string): string =>
  value.normalize('NFC').toLowerCase().replaceAll('i\u0307', 'i').normalize('NFC');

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
