// Finds what was searched for in a text as it stands there. Patterns run on normalised text; what they find goes back to
// the text through its grapheme clusters, since a letter may be longer in the one than in the other.
import type { SessionSearchHit } from '@/shared/types/sessionSearch';
import { normalizeSearchText, orderedMatchedTerms, phraseRegExp, phraseSource } from '@/shared/utils/searchText';

/** A grapheme cluster: where it lies in the text, and where in the normalised one. */
interface NormalizedSegment {
  originalStart: number;
  originalEnd: number;
  normalizedStart: number;
  normalizedEnd: number;
}

const graphemes = new Intl.Segmenter();

export function normalizedSegments(text: string): NormalizedSegment[] {
  let normalizedEnd = 0;
  return Array.from(graphemes.segment(text), ({ segment, index }) => {
    const normalizedStart = normalizedEnd;
    normalizedEnd += normalizeSearchText(segment).length;
    return { originalStart: index, originalEnd: index + segment.length, normalizedStart, normalizedEnd };
  });
}

function boundaryToOriginal(segments: readonly NormalizedSegment[], boundary: number): number {
  const segment = segments.find(({ normalizedEnd }) => normalizedEnd >= boundary);
  if (!segment) return segments.at(-1)?.originalEnd ?? 0;
  const { originalStart, originalEnd, normalizedStart, normalizedEnd } = segment;
  return boundary === normalizedEnd ? originalEnd : Math.min(originalStart + boundary - normalizedStart, originalEnd);
}

const normalizedBoundaryToOriginal = (text: string, boundary: number): number =>
  boundaryToOriginal(normalizedSegments(text), boundary);

/** Pieces of the text, by turns beside the pattern's matches and in them. The pattern is for normalised text, and global. */
export function splitWithNormalizedMatch(text: string, pattern: RegExp): string[] {
  const segments = normalizedSegments(text);
  const pieces: string[] = [];
  let rest = 0;
  for (const { 0: found, index } of normalizeSearchText(text).matchAll(pattern)) {
    const start = boundaryToOriginal(segments, index);
    const end = boundaryToOriginal(segments, index + found.length);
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

interface TextPiece {
  node: Text;
  /** In the normalised text of all pieces. */
  start: number;
  end: number;
}

/** Where the first of the phrases that occurs under the element stands. It may run across bold words and links. */
export function findPhraseRange(root: Element, phrases: readonly AnchorPhrase[]): Range | undefined {
  const pieces: TextPiece[] = [];
  let text = '';
  const nodes = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (nodes.nextNode()) {
    const node = nodes.currentNode as Text;
    const start = text.length;
    text += normalizeSearchText(node.data);
    pieces.push({ node, start, end: text.length });
  }
  for (const phrase of phrases) {
    const match = phrasePattern(phrase)?.exec(text);
    if (!match) continue;
    const { index, 0: found } = match;
    const first = pieces.find(({ end }) => end > index)!;
    const last = pieces.find(({ end }) => end >= index + found.length)!;
    const range = document.createRange();
    range.setStart(first.node, normalizedBoundaryToOriginal(first.node.data, index - first.start));
    range.setEnd(last.node, normalizedBoundaryToOriginal(last.node.data, index + found.length - last.start));
    return range;
  }
  return undefined;
}
