// Remembers where in the prompt the user has attached a file. Until the file has arrived, the user goes on writing.
import {
  $getRoot,
  $getSelection,
  $isRangeSelection,
  HISTORY_MERGE_TAG,
  type LexicalEditor,
  type LexicalNode,
} from 'lexical';
import { $selectOffset, $setApartFromWords, getSelectionAnchorOffsetInRoot, isEditorFocused } from './promptText';

/** A position in the text that moves with the words around it. */
export class Place {
  constructor(
    private text: string,
    public offset: number,
  ) {}

  /**
   * Call this after every change of the text. What the user types exactly at this place comes after it. Anything else
   * that is inserted there comes before it.
   */
  follow(text: string, isTyped = false): void {
    const before = this.text.slice(0, this.offset);
    const after = this.text.slice(this.offset);
    this.text = text;
    if (isTyped && text.startsWith(before)) return;
    if (text.endsWith(after)) this.offset = text.length - after.length;
    // The words on both sides have changed, so the place is gone.
    else if (!text.startsWith(before)) this.offset = text.length;
  }
}

/**
 * Returns the place of the caret, or the end of the text if the focus is elsewhere. The editor may be gone, because a
 * new session has replaced it while the user was still choosing a file.
 */
export function placeOfCaret(editor: LexicalEditor | undefined): Place {
  if (!editor) return new Place('', 0);
  return editor.getEditorState().read(() => {
    const text = $getRoot().getTextContent();
    const selection = $getSelection();
    if (!isEditorFocused(editor) || !$isRangeSelection(selection)) return new Place(text, text.length);
    const anchor = getSelectionAnchorOffsetInRoot(selection);
    return new Place(text, selection.isBackward() ? anchor - selection.getTextContent().length : anchor);
  });
}

/** Lets the places follow each change of the text, until the returned function is called. */
export const keepPlaces = (editor: LexicalEditor, places: readonly Place[]): (() => void) =>
  editor.registerUpdateListener(({ editorState, tags }) => {
    const text = editorState.read(() => $getRoot().getTextContent());
    for (const place of places) place.follow(text, !tags.has(HISTORY_MERGE_TAG));
  });

/** Inserts the chip, separated from adjacent words. The caret moves after it only if it was at the same place. */
export function $insertAtPlace(chip: LexicalNode, place: Place): void {
  const text = $getRoot().getTextContent();
  const caret = new Place(text, getSelectionAnchorOffsetInRoot($getSelection()));
  place.follow(text);
  const isAtCaret = place.offset === caret.offset;
  // `$selectOffset` would put the caret before the file islands at the end, because they have no text.
  const selection = place.offset === text.length ? $getRoot().selectEnd() : $selectOffset(place.offset);
  selection.insertNodes([chip]);
  $setApartFromWords(chip);
  for (const moved of [place, caret]) moved.follow($getRoot().getTextContent());
  if (!isAtCaret) $selectOffset(caret.offset);
}
