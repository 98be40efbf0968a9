// Keeps a prompt and its attachments in sync. The text refers to each image by its number. Every other attached file
// has an "island", a chip that adds nothing to the text, so that nothing is sent that the user can't see.
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import {
  $addUpdateTag,
  $getRoot,
  $getSelection,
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
import { CONTROLLED_VALUE_TAG, updateWithoutUndoStep } from '../hostText';
import type { Place } from '../place';
import { getRootTextContent, getSelectionAnchorOffsetInRoot, isEditorFocused, selectAfterNode } from '../promptText';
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
  /**
   * Until there has been an attachment, no chip refers to one, not even in the undo history, so there is no need to
   * search for any.
   */
  #hasHadAttachments = false;
  /** The references that the user typed. */
  readonly #typed = new Set<NodeKey>();

  constructor(private readonly editor: LexicalEditor) {}

  setAttachments(attachments: readonly FileAttachment[]): void {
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
          $reconcileFileIslands(chips, this.#files);
        }),
      );
    });
    return () => unregister();
  }

  /** Applies a change of the attachments. The images at `newPaths` get a reference. */
  follow(newPaths: ReadonlyMap<string, Place>): void {
    const isFocused = isEditorFocused(this.editor);
    updateWithoutUndoStep(this.editor, () => {
      const before = getRootTextContent();
      for (const node of $getRoot().getAllTextNodes()) this.#decorate(node);
      const chips = $getChips();
      $reconcileImageRefs(chips, this.#images, this.#typed);
      $insertImageRefs(newPaths, this.#images);
      const island = $reconcileFileIslands(chips, this.#files).at(-1);
      // Elsewhere in the text, the user may be in the middle of a word.
      const isCaretAtEnd = getSelectionAnchorOffsetInRoot($getSelection()) === $getRoot().getTextContentSize();
      if (island && isFocused && isCaretAtEnd) selectAfterNode(island);
      if (getRootTextContent() === before) $addUpdateTag(CONTROLLED_VALUE_TAG);
    });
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
  /**
   * The paths of files that the user has just attached, and the places for their references. Each of them waits for its
   * attachment to arrive.
   */
  pendingRefPaths: ReadonlyMap<string, Place>;
  /** Called with the paths whose references have been inserted. */
  onRefsInserted(paths: readonly string[]): void;
}

export function ImageReferencePlugin({ attachments, pendingRefPaths, onRefsInserted }: ImageReferencePluginProps) {
  const [editor] = useLexicalComposerContext();
  const [chips] = useState(() => new AttachmentChips(editor));
  const isComposing = useIsComposing(editor);

  // Must run before the editor receives text that the host has set together with the attachments.
  useLayoutEffect(() => chips.setAttachments(attachments), [chips, attachments]);
  useLayoutEffect(() => chips.register(), [chips]);
  useEffect(() => {
    // A change of the document would interrupt the composition of characters.
    if (isComposing) return;
    const arrived = new Map(
      [...pendingRefPaths].filter(([path]) => attachments.some((attachment) => attachment.path === path)),
    );
    chips.follow(arrived);
    if (arrived.size > 0) onRefsInserted([...arrived.keys()]);
  }, [chips, attachments, pendingRefPaths, onRefsInserted, isComposing]);
  return null;
}
