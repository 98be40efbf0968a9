// How a prompt's text refers to its images, and how a prompt is recognised when the agent repeats it.
import type { FileAttachment } from '../types/attachment';
import { isImageAttachment } from './attachments';

/**
 * Refers to a message's n-th image, from 1. The brackets mean nothing in Markdown, and nobody types them by accident.
 */
export const imageReferenceTag = (number: number): string => `⟦Image ${number}⟧`;
const TAG = /⟦Image ([1-9]\d*)⟧/g;

export interface ImageReferenceTag {
  tag: string;
  number: number;
  start: number;
  /** Index after the tag's last character. */
  end: number;
}

export const parseImageReferenceTags = (text: string): ImageReferenceTag[] =>
  Array.from(text.matchAll(TAG), ({ 0: tag, 1: number, index: start }) => ({
    tag,
    number: Number(number),
    start,
    end: start + tag.length,
  }));

/** Plain text for an image: the label of its pill, and the replacement for its tag in text that the agent receives. */
export const imageReferenceToken = (number: number): string => `Image #${number}`;

/**
 * Removes the tags at the start of a message if they refer to all of its images. They are redundant there, because the
 * images themselves are displayed.
 */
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

/** Replaces the number in each tag. A tag whose new number is 0 is removed, with the space after it. */
export const renumberImageReferenceTags = (text: string, renumber: (number: number) => number): string =>
  text.replace(new RegExp(`${TAG.source}( ?)`, 'g'), (_tag, old: string, space: string) => {
    const number = renumber(Number(old));
    return number === 0 ? '' : imageReferenceTag(number) + space;
  });

/**
 * Lets the tags refer to the same images after the prompt's attachments have changed. Tags of images that are gone are
 * removed.
 */
export function followImages(
  text: string,
  before: readonly FileAttachment[],
  after: readonly FileAttachment[],
): string {
  const [images, remaining] = [before.filter(isImageAttachment), after.filter(isImageAttachment)];
  return renumberImageReferenceTags(text, (number) => {
    const image = images[number - 1];
    return image ? remaining.indexOf(image) + 1 : number;
  });
}

/**
 * A prompt's text as the agent receives and repeats it. Tags become plain text, followed by a space if the next
 * character is a digit.
 */
export const imageReferenceWireText = (text: string): string =>
  text.replace(
    TAG,
    (tag, number: string, start: number) => `Image #${number}${/\d/.test(text.charAt(start + tag.length)) ? ' ' : ''}`,
  );

/** Whether two texts are the same steer message, one as typed and one as repeated by the agent. */
export const sameSteerText = (a: string, b: string): boolean => imageReferenceWireText(a) === imageReferenceWireText(b);
