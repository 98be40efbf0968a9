// Keeps a prompt and its attachments in step: the text names each image by its number, and every other file has an island
// for as long as it is attached, so that nothing is sent that does not show.
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import {
  $addUpdateTag,
  $getRoot,
  $hasUpdateTag,
  mergeRegister,
  PASTE_TAG,
  RootNode,
  TextNode,
  type LexicalEditor,
  type NodeKey,
} from 'lexical';
import { useEffect, useLayoutEffect, useState } from 'react';
import type { FileAttachment } from '@/shared/types/attachment';
import { partitionAttachments } from '@/shared/utils/attachments';
import { CONTROLLED_VALUE_TAG, updateInPassing } from '../hostText';
import { getRootTextContent, isEditorFocused, selectAfterNode } from '../promptText';
import {
  $continueTypedNumber,
  $decorateReferences,
  $getChips,
  $insertImageRefs,
  $reconcileFileIslands,
  $reconcileImageRefs,
} from './attachmentNodes';

class AttachmentChips {
  #images: readonly FileAttachment[] = [];
  #files: readonly FileAttachment[] = [];
  /** Until then no chip is bound to one, not even in the undo history, and a key need not look for any. */
  #hasHadAttachments = false;
  /** The references that the user wrote. */
  readonly #typed = new Set<NodeKey>();

  constructor(private readonly editor: LexicalEditor) {}

  setAttachments(attachments: readonly FileAttachment[]): void {
    ({ imageAttachments: this.#images, textAttachments: this.#files } = partitionAttachments(attachments));
    this.#hasHadAttachments ||= attachments.length > 0;
  }

  /** From here on every change of the document ends in step: a deletion, an undo, a text from the host. */
  register(): () => void {
    const { editor } = this;
    let unregister = () => {};
    // Registering runs the transforms over what is there, which is the host's text.
    updateInPassing(this.editor, () => {
      $addUpdateTag(CONTROLLED_VALUE_TAG);
      unregister = mergeRegister(
        editor.registerNodeTransform(TextNode, (node) => this.#decorate(node)),
        editor.registerNodeTransform(RootNode, () => {
          if (!this.#hasHadAttachments || editor.isComposing()) return;
          const chips = $getChips();
          $reconcileImageRefs(chips, this.#images, this.#typed);
          $reconcileFileIslands(chips, this.#files);
        }),
      );
    });
    return () => unregister();
  }

  /** Takes up a change of the attachments; the images among `newPaths` get a reference. */
  follow(newPaths: readonly string[]): void {
    const isFocused = isEditorFocused(this.editor);
    updateInPassing(this.editor, () => {
      const before = getRootTextContent();
      for (const node of $getRoot().getAllTextNodes()) this.#decorate(node);
      const chips = $getChips();
      $reconcileImageRefs(chips, this.#images, this.#typed);
      $insertImageRefs(newPaths, this.#images, isFocused);
      const island = $reconcileFileIslands(chips, this.#files).at(-1);
      if (island && isFocused) selectAfterNode(island);
      if (getRootTextContent() === before) $addUpdateTag(CONTROLLED_VALUE_TAG);
    });
  }

  #decorate(node: TextNode): void {
    $continueTypedNumber(node, this.#typed);
    const chips = $decorateReferences(node, this.#images);
    // A pasted reference was cut or copied as a chip, and goes on following its image.
    if ($hasUpdateTag(CONTROLLED_VALUE_TAG) || $hasUpdateTag(PASTE_TAG)) return;
    for (const chip of chips) this.#typed.add(chip.getKey());
  }
}

function useIsComposing(editor: LexicalEditor): boolean {
  const [isComposing, setComposing] = useState(false);
  useEffect(() => editor.registerUpdateListener(() => setComposing(editor.isComposing())), [editor]);
  return isComposing;
}

interface ImageReferencePluginProps {
  attachments: readonly FileAttachment[];
  /** Of files that the user has just attached; each waits for its attachment to arrive. */
  pendingRefPaths: readonly string[];
  /** Gets the paths that wait no more. */
  onRefsInserted(paths: readonly string[]): void;
}

export function ImageReferencePlugin({ attachments, pendingRefPaths, onRefsInserted }: ImageReferencePluginProps) {
  const [editor] = useLexicalComposerContext();
  const [chips] = useState(() => new AttachmentChips(editor));
  const isComposing = useIsComposing(editor);

  // Before the editor takes a text that the host has set together with them.
  useLayoutEffect(() => chips.setAttachments(attachments), [chips, attachments]);
  useLayoutEffect(() => chips.register(), [chips]);
  useEffect(() => {
    // A change of the document would cut off the characters that are being composed.
    if (isComposing) return;
    const arrived = pendingRefPaths.filter((path) => attachments.some((attachment) => attachment.path === path));
    chips.follow(arrived);
    if (arrived.length > 0) onRefsInserted(arrived);
  }, [chips, attachments, pendingRefPaths, onRefsInserted, isComposing]);
  return null;
}
