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
  /** A part of the text that is in every match, letter for letter: most texts lack it, and need no pattern. */
  core: string;
}

/** Normalised text has no second form of these that a pattern would take for the same; of "s" it has "ſ". */
const NOT_LITERAL = /[^a-rt-z0-9]+/;

export const makeNeedle = (text: string, isPhrase: boolean): Needle => ({
  text,
  isPhrase,
  pattern: phraseRegExp(text, 'i'),
  countPattern: phraseRegExp(text, 'gi'),
  core: text.split(NOT_LITERAL).reduce((longest, part) => (part.length > longest.length ? part : longest), ''),
});

export const makeNeedles = ({ terms, phrases }: SearchQuery): Needle[] => [
  ...terms.map((term) => makeNeedle(term, false)),
  ...phrases.map((phrase) => makeNeedle(phrase, true)),
];
