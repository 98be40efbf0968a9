// Finds what was searched for in a text as it stands on the screen. Patterns run on normalised text, in which a letter may
// be shorter or longer: what they find is led back to the text itself.
import type { SessionSearchHit } from '@/shared/types/sessionSearch';
import {
  normalizedBoundaryToOriginal,
  normalizeSearchText,
  orderedMatchedTerms,
  phraseRegExp,
  phraseSource,
} from '@/shared/utils/searchText';

/** Pieces of the text, by turns beside the pattern's matches and in them. The pattern is for normalised text, and global. */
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

/** A snippet without the marks of what was cut off, on one line. */
export const collapse = (text: string): string => text.replace(/^…|…$/g, '').replace(/\s+/g, ' ').trim();

/** A text by which a hit's place can be found in its message. */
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

/** The best first: what was searched for as the snippet has it, then the snippet's own text. */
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

/** What stands in different ones of these has white space between it. */
const BLOCKS = 'p, li, td, th, h1, h2, h3, h4, h5, h6, pre, blockquote, div';

interface TextPiece {
  node: Text;
  /** In the normalised text of all pieces. */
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

/** Where the first of the phrases that occurs under the element stands. It may run across bold words and links. */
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
