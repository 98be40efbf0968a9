// Turns a prompt's references to its images into pills: a stage of the pipeline marks the references in the tree, and
// the component for `span` renders them.
import type { Element, ElementContent, Root } from 'hast';
import type { ComponentProps } from 'react';
import type { FileAttachment } from '@/shared/types/attachment';
import { imageReferenceToken, parseImageReferenceTags } from '@/shared/utils/imageReferences';
import { ImageReferencePill, MissingImageReferencePill } from './ImageReferencePill';
import { segmentTextByImageReferences } from './imageTokens';

function splitText(text: string, imageCount: number): ElementContent[] {
  const reference = (number: number, label: string): Element => ({
    type: 'element',
    tagName: 'span',
    properties: { dataImageRef: String(number), ...(number > imageCount && { dataImageRefMissing: 'true' }) },
    children: [{ type: 'text', value: label }],
  });
  const byTokens = (piece: string): ElementContent[] =>
    (piece === '' ? [] : segmentTextByImageReferences(piece, imageCount)).map((segment) =>
      segment.type === 'text' ? { type: 'text', value: segment.text } : reference(segment.number, segment.token),
    );

  let cursor = 0;
  const untilLastTag = parseImageReferenceTags(text).flatMap(({ number, start, end }) => {
    const before = text.slice(cursor, start);
    cursor = end;
    return [...byTokens(before), reference(number, imageReferenceToken(number))];
  });
  return [...untilLastTag, ...byTokens(text.slice(cursor))];
}

export function rehypeImageReferences(imageCount = 0) {
  const visit = (element: Element): Element => {
    if (element.tagName === 'pre' || element.tagName === 'code') return element;
    element.children = element.children.flatMap((child) => {
      if (child.type === 'text') return splitText(child.value, imageCount);
      return child.type === 'element' ? visit(child) : child;
    });
    return element;
  };
  return (tree: Root): void => {
    for (const node of tree.children) if (node.type === 'element') visit(node);
  };
}

function readImageRefMarker(node: Element | undefined): number | undefined {
  const number = Number(node?.properties.dataImageRef);
  return Number.isFinite(number) && number >= 1 ? number : undefined;
}

const readImageRefMissingMarker = (node: Element | undefined): boolean =>
  node?.properties.dataImageRefMissing === 'true';

export const makeMarkdownSpan = (images: readonly FileAttachment[]) =>
  function MarkdownSpan({ node, ...attributes }: ComponentProps<'span'> & { node?: Element }) {
    const number = readImageRefMarker(node);
    if (number === undefined) return <span {...attributes} />;
    const token = typeof attributes.children === 'string' ? attributes.children : imageReferenceToken(number);
    return readImageRefMissingMarker(node) ? (
      <MissingImageReferencePill number={number} token={token} />
    ) : (
      <ImageReferencePill number={number} token={token} images={images} />
    );
  };
