// Finds references to images in plain text, such as "Image #2". The user may type them, and the agent's log contains
// them. They mean the same as the tags in a sent prompt (`shared/utils/imageReferences.ts`).

const IMAGE_REFERENCE_TOKEN_REGEX = /\bimage \\*#(\d+)(?=$|[\s.,;:!?)\]"'“”‘’])/gi;

export interface ImageReferenceToken {
  number: number;
  /** As written in the text. */
  token: string;
  start: number;
  /** The offset after its last character. */
  end: number;
}

export const parseImageReferenceTokens = (text: string): ImageReferenceToken[] =>
  Array.from(text.matchAll(IMAGE_REFERENCE_TOKEN_REGEX), ({ 0: token, 1: number, index: start }) => ({
    number: Number(number),
    token,
    start,
    end: start + token.length,
  })).filter(({ number }) => number >= 1);

/**
 * Removes the tokens at the beginning of a message if they name all of its images, because the images are shown anyway.
 */
export function stripLeadingImageReferenceManifest(text: string, imageCount: number): string {
  if (imageCount < 1) return text;
  const named = new Set<number>();
  let cursor = 0;
  for (const { number, start, end } of parseImageReferenceTokens(text)) {
    if (/[^\s[\]]/.test(text.slice(cursor, start))) break;
    cursor = text[end] === ']' ? end + 1 : end;
    if (number <= imageCount && named.add(number).size === imageCount) return text.slice(cursor).trimStart();
  }
  return text;
}

export type ImageReferenceSegment =
  | { type: 'text'; text: string }
  | { type: 'ref' | 'dead-ref'; number: number; token: string };

/** In a message without images, a token is ordinary text unless it is in square brackets. */
export function segmentTextByImageReferences(text: string, imageCount: number): ImageReferenceSegment[] {
  const segments: ImageReferenceSegment[] = [];
  let cursor = 0;
  for (const { number, token, start, end } of parseImageReferenceTokens(text)) {
    const brackets = text[start - 1] === '[' && text[end] === ']' ? 1 : 0;
    if (imageCount === 0 && brackets === 0) continue;
    if (start - brackets > cursor) segments.push({ type: 'text', text: text.slice(cursor, start - brackets) });
    segments.push({ type: number > imageCount ? 'dead-ref' : 'ref', number, token });
    cursor = end + brackets;
  }
  if (cursor < text.length || segments.length === 0) segments.push({ type: 'text', text: text.slice(cursor) });
  return segments;
}
