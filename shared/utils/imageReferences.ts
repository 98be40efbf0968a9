// How a prompt's text refers to the images that go with it, and how a prompt is recognised when the agent repeats it.

/** Names a message's n-th image, from 1. Its brackets mean nothing to Markdown, and nobody types them by accident. */
export const imageReferenceTag = (number: number): string => `⟦Image ${number}⟧`;
const TAG = /⟦Image ([1-9]\d*)⟧/g;

export interface ImageReferenceTag {
  tag: string;
  number: number;
  start: number;
  /** Behind its last character. */
  end: number;
}

export const parseImageReferenceTags = (text: string): ImageReferenceTag[] =>
  Array.from(text.matchAll(TAG), ({ 0: tag, 1: number, index: start }) => ({
    tag,
    number: Number(number),
    start,
    end: start + tag.length,
  }));

/** The plain words for an image: a pill's label, and what the agent and its log have in place of the tag. */
export const imageReferenceToken = (number: number): string => `Image #${number}`;

/** Tags that begin a message and name all of its images say nothing that the images themselves do not show. */
export function stripLeadingImageReferenceTagManifest(text: string, imageCount: number): string {
  const named = new Set<number>();
  let cursor = 0;
  for (const { number, start, end } of parseImageReferenceTags(text)) {
    if (number > imageCount || text.slice(cursor, start).trim() !== '') break;
    cursor = end;
    if (named.add(number).size === imageCount) return text.slice(cursor).trimStart();
  }
  return text;
}

/** For a text whose images have changed places. */
export const renumberImageReferenceTags = (text: string, renumber: (number: number) => number): string =>
  text.replace(TAG, (_tag, number: string) => imageReferenceTag(renumber(Number(number))));

/** A prompt's text as the agent gets it and echoes it: the tags become plain words, apart from a digit behind them. */
export const imageReferenceWireText = (text: string): string =>
  text.replace(
    TAG,
    (tag, number: string, start: number) => `Image #${number}${/\d/.test(text.charAt(start + tag.length)) ? ' ' : ''}`,
  );

/** Whether two texts are the same steer, one as typed and one as echoed. */
export const sameSteerText = (a: string, b: string): boolean => imageReferenceWireText(a) === imageReferenceWireText(b);
