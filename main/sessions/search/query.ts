// What the user asked for: words, and phrases in quotes.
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
  /** The same, for all of its places. */
  countPattern: RegExp;
  /** What every match in literal text begins with, letter for letter; empty when that is not known. */
  beginning: string;
}

/**
 * A pattern that ignores case also takes some letters for each other that normalising leaves apart, like "s" and "ſ". Text
 * without them can be searched letter for letter, which is many times faster.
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
