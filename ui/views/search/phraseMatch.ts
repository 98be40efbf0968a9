// Finds search terms in displayed text. Patterns run on normalised text, in which a letter may be shorter or longer, so
// their matches are mapped back to the original text.
import type { SessionSearchHit } from '@/shared/types/sessionSearch';
import {
  normalizedBoundaryToOriginal,
  normalizeSearchText,
  orderedMatchedTerms,
  phraseRegExp,
  phraseSource,
} from '@/shared/utils/searchText';

/**
 * Splits text into pieces, alternately outside and inside a match. `pattern` must be global, and is applied to the
 * normalised text.
 */
export function splitWithNormalizedMatch(text: string, pattern: RegExp): string[] {
  const pieces: string[] = [];
  let rest = 0;
  for (const { 0: found, index } of normalizeSearchText(text).matchAll(pattern)) {
    const start = normalizedBoundaryToOriginal(text, index);
    const end = normalizedBoundaryToOriginal(text, index + found.length);
    pieces.push(text.slice(rest, start), text.slice(start, end));
    rest = end;
  }
  return [...pieces, text.slice(rest)];
}

/** Returns a snippet on one line, without the ellipses that mark where it was cut. */
export const collapse = (text: string): string => text.replace(/^…|…$/g, '').replace(/\s+/g, ' ').trim();

/** Text that helps to find a hit in its message. */
export interface AnchorPhrase {
  text: string;
  wholeWords: boolean;
}

function phrasePattern({ text, wholeWords }: AnchorPhrase): RegExp | undefined {
  const phrase = collapse(text);
  if (!phrase) return undefined;
  return wholeWords ? phraseRegExp(phrase, 'i') : new RegExp(phraseSource(phrase), 'iu');
}

const MIDDLE_CHARS = 100;
const MIN_PART_CHARS = 3;

/** Returns the best phrases first: terms that the snippet contains, then the snippet's text, then the other terms. */
export function anchorPhrases({ snippet, matchedTerms }: SessionSearchHit): AnchorPhrase[] {
  const body = normalizeSearchText(collapse(snippet));
  const terms = orderedMatchedTerms(matchedTerms).map((text) => ({ text, wholeWords: true }));
  const isInBody = ({ text }: AnchorPhrase) => phraseRegExp(text, 'i').test(body);
  const parts: string[] = [];
  if (body.length > MIDDLE_CHARS) {
    const start = Math.floor((body.length - MIDDLE_CHARS) / 2);
    parts.push(body.slice(start, start + MIDDLE_CHARS));
  }
  if (!matchedTerms.includes(body)) parts.push(body);
  return [
    ...terms.filter(isInBody),
    ...parts.filter(({ length }) => length >= MIN_PART_CHARS).map((text) => ({ text, wholeWords: false })),
    ...terms.filter((term) => !isInBody(term)),
  ];
}

/** Text in different blocks is separated by white space. */
const BLOCKS = 'p, li, td, th, h1, h2, h3, h4, h5, h6, pre, blockquote, div';

interface TextPiece {
  node: Text;
  /** Position in the normalised text of all pieces. */
  start: number;
  end: number;
}

function readPieces(root: Element): { text: string; pieces: TextPiece[] } {
  const pieces: TextPiece[] = [];
  let text = '';
  let block: Element | null | undefined;
  const nodes = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (nodes.nextNode()) {
    const node = nodes.currentNode as Text;
    const ownBlock = node.parentElement!.closest(BLOCKS);
    if (block && ownBlock !== block) text += '\n';
    block = ownBlock;
    const start = text.length;
    text += normalizeSearchText(node.data);
    pieces.push({ node, start, end: text.length });
  }
  return { text, pieces };
}

/** Returns the range of the first phrase that occurs in the element. The range may span bold words and links. */
export function findPhraseRange(root: Element, phrases: readonly AnchorPhrase[]): Range | undefined {
  const { text, pieces } = readPieces(root);
  for (const phrase of phrases) {
    const match = phrasePattern(phrase)?.exec(text);
    if (!match) continue;
    const start = match.index;
    const end = start + match[0].length;
    const first = pieces.find((piece) => piece.end > start)!;
    const last = pieces.find((piece) => piece.end >= end)!;
    const range = document.createRange();
    range.setStart(first.node, normalizedBoundaryToOriginal(first.node.data, start - first.start));
    range.setEnd(last.node, normalizedBoundaryToOriginal(last.node.data, end - last.start));
    return range;
  }
  return undefined;
}
