// Edits that keep a prompt's chips in sync with its attachments. A document that is already in sync isn't changed.
import {
  $addUpdateTag,
  $createTextNode,
  HISTORY_PUSH_TAG,
  type LexicalNode,
  type NodeKey,
  type TextNode,
} from 'lexical';
import type { FileAttachment } from '@/shared/types/attachment';
import { attachmentKey } from '@/shared/utils/attachments';
import { imageReferenceTag, imageReferenceWireText, parseImageReferenceTags } from '@/shared/utils/imageReferences';
import { parseImageReferenceTokens } from '@/ui/components/markdown/imageTokens';
import { currentPath } from '@/ui/foundation/session/draftAttachments';
import { $addSpacesAround, $insertAtCaret } from '../insertAttached';
import { $getParagraph, removeNodeAndOneTrailingSpace } from '../promptText';
import {
  $createInlineObjectNode,
  $isInlineObjectNode,
  FILE_ISLAND_OBJECT_TYPE,
  IMAGE_REF_OBJECT_TYPE,
  type InlineObjectNode,
} from './InlineObjectNode';

type Attachments = readonly FileAttachment[];
type Chips = readonly InlineObjectNode[];

const $createImageRefNode = (path: string | undefined, tag: string) =>
  $createInlineObjectNode({ objectType: IMAGE_REF_OBJECT_TYPE, payload: tag, attachmentId: path });

const $createFileIslandNode = (file: FileAttachment) =>
  $createInlineObjectNode({
    objectType: FILE_ISLAND_OBJECT_TYPE,
    payload: '',
    displayLabel: file.name ?? file.path,
    attachmentId: attachmentKey(file),
  });

export const $getChips = (): InlineObjectNode[] => $getParagraph().getChildren().filter($isInlineObjectNode);

const $isIsland = (node: LexicalNode | null): node is InlineObjectNode =>
  $isInlineObjectNode(node) && node.getObjectType() === FILE_ISLAND_OBJECT_TYPE;

const $isImageRef = (chip: InlineObjectNode): boolean => chip.getObjectType() === IMAGE_REF_OBJECT_TYPE;

/**
 * Turns every tag (`⟦Image 1⟧`) in the text, and every "Image #1" whose image exists, into a chip. Does this in a
 * single transform, because the editor treats a hundred rounds of transforms as an endless loop.
 */
export function $decorateReferences(node: TextNode, images: Attachments): InlineObjectNode[] {
  const text = node.getTextContent();
  const tokens = parseImageReferenceTokens(text).filter(({ number }) => number <= images.length);
  const lastFirst = [...parseImageReferenceTags(text), ...tokens].sort((a, b) => b.start - a.start);
  // Start with the last one, because after each split, `node` contains only the text before it.
  return lastFirst.map(({ number, start, end }) => {
    const match = node.splitText(start, end)[start === 0 ? 0 : 1]!;
    return match.replace($createImageRefNode(images[number - 1]?.path, imageReferenceTag(number)));
  });
}

/**
 * "Image #1" becomes a chip before the user types the 2 of "Image #12". This turns it back into text, so that the whole
 * number is read again.
 */
export function $continueTypedNumber(node: TextNode, typed: ReadonlySet<NodeKey>): void {
  const chip = node.getPreviousSibling();
  if (!chip || !typed.has(chip.getKey()) || !/^\d/.test(node.getTextContent()) || node.isComposing()) return;
  chip.replace($createTextNode(imageReferenceWireText(chip.getTextContent())));
}

/**
 * Renumbers each reference with its image, and removes it if the image is removed. References in `typed` keep the
 * number that the user wrote.
 */
export function $reconcileImageRefs(chips: Chips, images: Attachments, typed: ReadonlySet<NodeKey>): void {
  for (const chip of chips.filter($isImageRef)) {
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

/** Islands at the end of the text keep the order of their files, so that deleting one doesn't reorder the others. */
function $appendIsland(island: InlineObjectNode, files: Attachments): void {
  const rank = (chip: InlineObjectNode) => files.findIndex((file) => attachmentKey(file) === chip.getAttachmentId());
  const paragraph = $getParagraph();
  let before = paragraph.getLastChild();
  while ($isIsland(before) && rank(before) > rank(island)) before = before.getPreviousSibling();
  paragraph.splice(before ? before.getIndexWithinParent() + 1 : 0, 0, [island]);
}

/**
 * Ensures that there is exactly one island for each file, and returns those that were appended. The caret stays where
 * it is.
 */
export function $reconcileFileIslands(chips: Chips, files: Attachments, images: Attachments): InlineObjectNode[] {
  const withoutIsland = new Map(files.map((file) => [attachmentKey(file), file]));
  for (const island of chips.filter($isIsland)) {
    const id = island.getAttachmentId() ?? '';
    if (withoutIsland.delete(id)) continue;
    const number = images.findIndex(({ path }) => path === id) + 1;
    // Only its content has shown that this file is an image.
    if (number > 0) $addSpacesAround(island.replace($createImageRefNode(id, imageReferenceTag(number))));
    else island.remove();
  }
  const appended = Array.from(withoutIsland.values(), $createFileIslandNode);
  for (const island of appended) $appendIsland(island, files);
  return appended;
}

/** Puts the chips of new attachments where the user is writing: references to images and, if asked to, file islands. */
export function $placeNewChips(ids: readonly string[], images: Attachments, withIslands: boolean): void {
  for (const path of ids.map(currentPath)) {
    const number = images.findIndex((image) => image.path === path) + 1;
    const known = $getChips().find((chip) => chip.getAttachmentId() === path);
    if (number > 0 && !known) {
      const reference = $createImageRefNode(path, imageReferenceTag(number));
      $insertAtCaret(reference);
      $addSpacesAround(reference);
      // Otherwise, undo would also remove what the user has typed before.
      $addUpdateTag(HISTORY_PUSH_TAG);
    }
    if (number === 0 && known && withIslands) $insertAtCaret(known);
  }
}
