// Remembers where in the prompt the user has attached a file. Until the file has arrived, the user goes on writing.
import {
  $addUpdateTag,
  $createTextNode,
  $getRoot,
  $getSelection,
  $isRangeSelection,
  $isTextNode,
  COMMAND_PRIORITY_CRITICAL,
  CONTROLLED_TEXT_INSERTION_COMMAND,
  mergeRegister,
  type LexicalEditor,
  type LexicalNode,
} from 'lexical';
import { COMMAND_TOKEN_REGEX } from './commands/commandTokens';
import {
  $getParagraph,
  $getSpacedTextAfter,
  getSelectionAnchorOffsetInRoot,
  isEditorFocused,
  needsSeparatingSpace,
} from './promptText';

/** A position in the text that moves with the words around it. */
export class Place {
  /** The user has deleted the end of the word before this place, and may be about to write it again. */
  isInWord = false;

  constructor(
    private text: string,
    public offset: number,
  ) {}

  /**
   * Call this after every change of the text, with the position of the caret if the user has made the change. What the
   * user types exactly at this place comes after it, unless it completes a word. Anything else that is inserted there
   * comes before it.
   */
  follow(text: string, caret?: number): void {
    if (text === this.text) return;
    const before = this.text.slice(0, this.offset);
    const after = this.text.slice(this.offset);
    this.text = text;
    const isTyped = caret !== undefined;
    // If the caret is before this place, so is the change, even if the next word begins like the deleted one.
    const isChangedAfter = text.startsWith(before) && !(isTyped && caret < this.offset);
    if (isTyped && !this.isInWord && isChangedAfter) return;
    if (text.endsWith(after)) {
      const left = text.slice(0, text.length - after.length);
      // The space or line break that ends the word comes after this place.
      const isWordEnded = isTyped && isChangedAfter && /\s$/.test(left);
      if (!isWordEnded) this.offset = left.length;
      this.isInWord = /\S$/.test(left) && (this.isInWord || (isTyped && before.startsWith(left)));
    }
    // The words on both sides have changed, so the place is gone.
    else if (!isChangedAfter) this.offset = text.length;
  }
}

/** Returns where the selected text begins, or the position of the caret. */
function $getSelectionStart(): number | undefined {
  const selection = $getSelection();
  if (!$isRangeSelection(selection)) return undefined;
  const anchor = getSelectionAnchorOffsetInRoot(selection);
  return selection.isBackward() ? anchor - selection.getTextContent().length : anchor;
}

/**
 * Returns the place of the caret, or the end of the text if the focus is elsewhere. The editor may be gone, because a
 * new session has replaced it while the user was still choosing a file.
 */
export function placeOfCaret(editor: LexicalEditor | undefined): Place {
  if (!editor) return new Place('', 0);
  return editor.getEditorState().read(() => {
    const text = $getRoot().getTextContent();
    return new Place(text, (isEditorFocused(editor) ? $getSelectionStart() : undefined) ?? text.length);
  });
}

/** Returns the text and the caret as they are after the selected text has been deleted. */
function $getWithoutSelection(): [text: string, caret: number] {
  const text = $getRoot().getTextContent();
  const start = $getSelectionStart() ?? 0;
  return [text.slice(0, start) + text.slice(start + ($getSelection()?.getTextContent().length ?? 0)), start];
}

/** Marks updates that insert an attached file. */
const ATTACHED_TAG = 'attached';

/** Lets the places follow each change of the text, until the returned function is called. */
export function keepPlaces(editor: LexicalEditor, places: readonly Place[]): () => void {
  // If the user types right after selecting something, the previous state doesn't know the selection yet.
  let withoutSelection: ReturnType<typeof $getWithoutSelection> | undefined;
  return mergeRegister(
    editor.registerCommand(
      CONTROLLED_TEXT_INSERTION_COMMAND,
      () => {
        withoutSelection = $getWithoutSelection();
        return false;
      },
      COMMAND_PRIORITY_CRITICAL,
    ),
    editor.registerUpdateListener(({ editorState, prevEditorState, tags }) => {
      const rest = withoutSelection;
      withoutSelection = undefined;
      const text = editorState.read(() => $getRoot().getTextContent());
      if (text === prevEditorState.read(() => $getRoot().getTextContent())) return;
      const isTyped = !tags.has(ATTACHED_TAG);
      const caret = isTyped ? editorState.read($getSelectionStart) : undefined;
      for (const place of places) {
        // Typing over a selection deletes it first. Otherwise, a place in it would end up after the first new letter.
        if (isTyped) place.follow(...(rest ?? prevEditorState.read($getWithoutSelection)));
        place.follow(text, caret);
      }
    }),
  );
}

/** Returns the node that begins at the position. If the position is in the middle of a text node, this splits it. */
function $getNodeAt(offset: number): LexicalNode | undefined {
  let left = offset;
  for (const node of $getParagraph().getChildren()) {
    const size = node.getTextContentSize();
    if (left <= 0) return node;
    if ($isTextNode(node) && left < size) return node.splitText(left)[1];
    left -= size;
  }
  return undefined;
}

/**
 * Inserts the chip, separated from adjacent words. The selection stays as it is, but a caret at the same place moves
 * after the chip.
 */
export function $insertAtPlace(chip: LexicalNode, place: Place): void {
  $addUpdateTag(ATTACHED_TAG);
  const text = $getRoot().getTextContent();
  place.follow(text);
  const isAtCaret = !place.isInWord && $getSelectionStart() === place.offset;
  // The agent recognises a command only at the start of the prompt.
  place.offset = Math.max(place.offset, COMMAND_TOKEN_REGEX.exec(text)?.[0].length ?? 0);
  // At the end, the chip comes after the file islands, which have no text.
  const next = place.offset < text.length ? $getNodeAt(place.offset) : undefined;
  if (next) next.insertBefore(chip);
  else $getParagraph().append(chip);
  if (needsSeparatingSpace(text.slice(0, place.offset))) chip.insertBefore($createTextNode(' '));
  const rest = $getSpacedTextAfter(chip);
  if (isAtCaret) rest.select(1, 1);
  place.follow($getRoot().getTextContent());
}
