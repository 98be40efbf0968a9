// Parses what the user searches for: words, and phrases in quotes.
import { normalizeSearchText, phraseRegExp } from '@/shared/utils/searchText';

export interface SearchQuery {
  terms: string[];
  phrases: string[];
}

export function parseQuery(text: string): SearchQuery {
  const phrases: string[] = [];
  const rest = normalizeSearchText(text).replace(/"([^"]*)"/g, (_, quoted: string) => {
    phrases.push(quoted.replace(/\s+/g, ' ').trim());
    return ' ';
  });
  const terms = rest.split(/[\s"]+/).filter((term) => term && !phrases.includes(term));
  return { terms: [...new Set(terms)], phrases: [...new Set(phrases)].filter(Boolean) };
}

/** One word or phrase to look for in normalised text. */
export interface Needle {
  text: string;
  isPhrase: boolean;
  pattern: RegExp;
  /** The same pattern, for finding all matches. */
  countPattern: RegExp;
  /** The characters with which every match in literal text begins; empty if they aren't known. */
  beginning: string;
}

/**
 * A case-insensitive pattern also treats some letters as equal that normalising keeps apart, such as "s" and "ſ". Text
 * without them can be searched character by character, which is many times faster.
 */
export const isLiteral = (normalized: string): boolean => !/\p{Changes_When_Casefolded}/u.test(normalized);

export const makeNeedle = (text: string, isPhrase: boolean): Needle => ({
  text,
  isPhrase,
  pattern: phraseRegExp(text, 'i'),
  countPattern: phraseRegExp(text, 'gi'),
  beginning: isLiteral(text) ? text.split(' ', 1)[0]! : '',
});

export const makeNeedles = ({ terms, phrases }: SearchQuery): Needle[] => [
  ...terms.map((term) => makeNeedle(term, false)),
  ...phrases.map((phrase) => makeNeedle(phrase, true)),
];
