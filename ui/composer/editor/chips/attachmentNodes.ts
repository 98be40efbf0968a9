// The edits that keep a prompt's chips in step with its attachments. Each leaves a document that is in step untouched.
import {
  $getRoot,
  $getSelection,
  $isElementNode,
  $isRangeSelection,
  type LexicalNode,
  type NodeKey,
  type TextNode,
} from 'lexical';
import type { FileAttachment } from '@/shared/types/attachment';
import { imageReferenceTag, parseImageReferenceTags } from '@/shared/utils/imageReferences';
import { parseImageReferenceTokens } from '@/ui/components/markdown/imageTokens';
import { $setApartFromWords, removeNodeAndOneTrailingSpace } from '../promptText';
import {
  $createInlineObjectNode,
  $isInlineObjectNode,
  FILE_ISLAND_OBJECT_TYPE,
  IMAGE_REF_OBJECT_TYPE,
  type InlineObjectNode,
} from './InlineObjectNode';

type Attachments = readonly FileAttachment[];

const $createImageRefNode = (path: string | undefined, tag: string) =>
  $createInlineObjectNode({ objectType: IMAGE_REF_OBJECT_TYPE, payload: tag, attachmentId: path });

const $createFileIslandNode = ({ name, path }: FileAttachment) =>
  $createInlineObjectNode({
    objectType: FILE_ISLAND_OBJECT_TYPE,
    payload: '',
    displayLabel: name ?? path,
    attachmentId: path,
  });

const $chipsOf = (objectType: string): InlineObjectNode[] =>
  $getRoot()
    .getChildren()
    .flatMap((block) => ($isElementNode(block) ? block.getChildren() : []))
    .filter($isInlineObjectNode)
    .filter((chip) => chip.getObjectType() === objectType);

function $appendAtEnd(node: LexicalNode): void {
  const last = $getRoot().getLastChild();
  ($isElementNode(last) ? last : $getRoot()).append(node);
}

/**
 * Makes a chip of every tag in the text, and of every "Image #N" that has its image. All at once: the editor takes a
 * hundred rounds of transforms for an endless loop.
 */
export function $decorateReferences(node: TextNode, images: Attachments): InlineObjectNode[] {
  const text = node.getTextContent();
  const tokens = parseImageReferenceTokens(text).filter(({ number }) => number <= images.length);
  const lastFirst = [...parseImageReferenceTags(text), ...tokens].sort((a, b) => b.start - a.start);
  // The node keeps the text before each cut.
  return lastFirst.map(({ number, start, end }) => {
    const match = node.splitText(start, end)[start === 0 ? 0 : 1]!;
    return match.replace($createImageRefNode(images[number - 1]?.path, imageReferenceTag(number)));
  });
}

/** A reference follows its image, and goes with it. Those in `typed` keep the number that they were written with. */
export function $reconcileImageRefs(images: Attachments, typed: ReadonlySet<NodeKey>): void {
  for (const chip of $chipsOf(IMAGE_REF_OBJECT_TYPE)) {
    if (typed.has(chip.getKey())) continue;
    const path = chip.getAttachmentId();
    if (path === undefined) {
      const image = images[(parseImageReferenceTags(chip.getPayload())[0]?.number ?? 0) - 1];
      if (image) chip.setAttachmentId(image.path);
      continue;
    }
    const number = images.findIndex((image) => image.path === path) + 1;
    if (number === 0) removeNodeAndOneTrailingSpace(chip);
    else if (chip.getPayload() !== imageReferenceTag(number)) chip.setPayload(imageReferenceTag(number));
  }
}

/** Leaves exactly one island for each file, and gives the ones that it has appended. The caret stays where it is. */
export function $reconcileFileIslands(files: Attachments): InlineObjectNode[] {
  const withoutIsland = new Map(files.map((file) => [file.path, file]));
  for (const island of $chipsOf(FILE_ISLAND_OBJECT_TYPE)) {
    if (!withoutIsland.delete(island.getAttachmentId() ?? '')) island.remove();
  }
  const appended = Array.from(withoutIsland.values(), $createFileIslandNode);
  appended.forEach($appendAtEnd);
  return appended;
}

/** Stands apart from the words around it, at the caret or else at the end; the caret goes behind it. */
function $insertReference(chip: InlineObjectNode, atCaret: boolean): void {
  const selection = $getSelection();
  if (atCaret && $isRangeSelection(selection)) {
    // It comes a while after the paste and is no undo step of its own, so it replaces nothing.
    const { key, offset, type } = selection.isBackward() ? selection.anchor : selection.focus;
    selection.anchor.set(key, offset, type);
    selection.focus.set(key, offset, type);
    selection.insertNodes([chip]);
  } else {
    $appendAtEnd(chip);
  }
  $setApartFromWords(chip);
}

/** Gives a reference to each image among `paths` that has none. */
export function $insertImageRefs(paths: readonly string[], images: Attachments, atCaret: boolean): void {
  for (const path of paths) {
    const number = images.findIndex((image) => image.path === path) + 1;
    if (number === 0 || $chipsOf(IMAGE_REF_OBJECT_TYPE).some((chip) => chip.getAttachmentId() === path)) continue;
    $insertReference($createImageRefNode(path, imageReferenceTag(number)), atCaret);
  }
}
