// Keeps a prompt and its attachments in sync. The text refers to each image by its number. Every other attached file
// has an "island", a chip that adds nothing to the text, so that nothing is sent that the user can't see.
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import {
  $addUpdateTag,
  $getRoot,
  $getSelection,
  $hasUpdateTag,
  $setSelection,
  mergeRegister,
  PASTE_TAG,
  RootNode,
  TextNode,
  type LexicalEditor,
  type NodeKey,
} from 'lexical';
import { useEffect, useLayoutEffect, useState } from 'react';
import type { FileAttachment } from '@/shared/types/attachment';
import { ARRIVING, partitionAttachments } from '@/shared/utils/attachments';
import { CONTROLLED_VALUE_TAG, updateWithoutUndoStep } from '../hostText';
import { getRootTextContent, getSelectionAnchorOffsetInRoot, isEditorFocused, selectAfterNode } from '../promptText';
import {
  $continueTypedNumber,
  $decorateReferences,
  $getChips,
  $placeNewChips,
  $reconcileFileIslands,
  $reconcileImageRefs,
} from './attachmentNodes';

class AttachmentChips {
  #images: readonly FileAttachment[] = [];
  #files: readonly FileAttachment[] = [];
  /**
   * Until there has been an attachment, no chip refers to one, not even in the undo history, so there is no need to
   * search for any.
   */
  #hasHadAttachments = false;
  /** The references that the user typed. */
  readonly #typed = new Set<NodeKey>();
  /** The paths of files that the user has just attached. Their chips haven't been placed yet. */
  readonly #pendingRefPaths: string[] = [];

  constructor(private readonly editor: LexicalEditor) {}

  setAttachments(attachments: readonly FileAttachment[]): void {
    const before = new Set([...this.#images, ...this.#files].map(({ path }) => path));
    const added = attachments.filter(({ path, blobId }) => blobId === ARRIVING && !before.has(path));
    this.#pendingRefPaths.push(...added.map(({ path }) => path));
    ({ imageAttachments: this.#images, textAttachments: this.#files } = partitionAttachments(attachments));
    this.#hasHadAttachments ||= attachments.length > 0;
  }

  /**
   * Keeps chips and attachments in sync whenever the document changes, for example by a deletion, an undo or new text
   * from the host. Ends when the returned function is called.
   */
  register(): () => void {
    const { editor } = this;
    let unregister = () => {};
    // Registering runs the transforms on the existing content, which is the host's text.
    updateWithoutUndoStep(this.editor, () => {
      $addUpdateTag(CONTROLLED_VALUE_TAG);
      unregister = mergeRegister(
        editor.registerNodeTransform(TextNode, (node) => this.#decorate(node)),
        editor.registerNodeTransform(RootNode, () => {
          if (!this.#hasHadAttachments || editor.isComposing()) return;
          const chips = $getChips();
          $reconcileImageRefs(chips, this.#images, this.#typed);
          $reconcileFileIslands(chips, this.#files, this.#images);
        }),
      );
    });
    return () => unregister();
  }

  /** Applies a change of the attachments. */
  follow(mentionsFiles: boolean): void {
    const isFocused = isEditorFocused(this.editor);
    const pending = this.#pendingRefPaths.splice(0);
    updateWithoutUndoStep(this.editor, () => {
      const before = getRootTextContent();
      for (const node of $getRoot().getAllTextNodes()) this.#decorate(node);
      const chips = $getChips();
      $reconcileImageRefs(chips, this.#images, this.#typed);
      const island = $reconcileFileIslands(chips, this.#files, this.#images).at(-1);
      // Elsewhere in the text, the user may be in the middle of a word.
      const isCaretAtEnd = getSelectionAnchorOffsetInRoot($getSelection()) === $getRoot().getTextContentSize();
      if (island && isFocused && isCaretAtEnd) selectAfterNode(island);
      $placeNewChips(pending, this.#images, mentionsFiles);
      if (getRootTextContent() === before) $addUpdateTag(CONTROLLED_VALUE_TAG);
    });
    if (pending.length === 0) return;
    // The editor takes the space after a new chip for a keystroke, and would add what the user types next to the same undo
    // step. Setting the selection ends that step.
    updateWithoutUndoStep(this.editor, () => $setSelection($getSelection()?.clone() ?? null));
  }

  #decorate(node: TextNode): void {
    $continueTypedNumber(node, this.#typed);
    const chips = $decorateReferences(node, this.#images);
    // A pasted reference was cut or copied as a chip, so it stays linked to its image.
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
  /** The host may replace the island of a new file by a mention, so the island is inserted at the caret. */
  mentionsFiles: boolean;
}

export function ImageReferencePlugin({ attachments, mentionsFiles }: ImageReferencePluginProps) {
  const [editor] = useLexicalComposerContext();
  const [chips] = useState(() => new AttachmentChips(editor));
  const isComposing = useIsComposing(editor);

  // Must run before the editor receives text that the host has set together with the attachments.
  useLayoutEffect(() => chips.setAttachments(attachments), [chips, attachments]);
  useLayoutEffect(() => chips.register(), [chips]);
  useEffect(() => {
    // A change of the document would interrupt the composition of characters.
    if (!isComposing) chips.follow(mentionsFiles);
  }, [chips, attachments, mentionsFiles, isComposing]);
  return null;
}
