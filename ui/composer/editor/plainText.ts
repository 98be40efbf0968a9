// Turns the rich editor into a plain text field: the host handles Enter, and anything pasted or dropped is inserted as
// text.
import {
  $getSelection,
  $isNodeSelection,
  $isRangeSelection,
  BEFORE_INPUT_COMMAND,
  COMMAND_PRIORITY_CRITICAL,
  COMMAND_PRIORITY_HIGH,
  COMMAND_PRIORITY_LOW,
  COMMAND_PRIORITY_NORMAL,
  CONTROLLED_TEXT_INSERTION_COMMAND,
  DELETE_CHARACTER_COMMAND,
  DROP_COMMAND,
  FORMAT_TEXT_COMMAND,
  INSERT_LINE_BREAK_COMMAND,
  INSERT_PARAGRAPH_COMMAND,
  KEY_DOWN_COMMAND,
  KEY_ENTER_COMMAND,
  KEY_ESCAPE_COMMAND,
  mergeRegister,
  PASTE_COMMAND,
  PASTE_TAG,
  $addUpdateTag,
  type LexicalEditor,
} from 'lexical';
import { $catchUpWithSelection } from './hostText';

/** The longest text that is pasted directly into the prompt. */
export const MAX_INLINE_PASTE_CHARS = 32_768;

// A key is offered first to the open list of suggestions, then to the selected chip, then to the send key's handler,
// and finally to the editor.
const SEND_PRIORITY = COMMAND_PRIORITY_LOW;
export const CHIP_PRIORITY = COMMAND_PRIORITY_NORMAL;
export const DROPDOWN_PRIORITY = COMMAND_PRIORITY_HIGH;

export interface PlainTextHost {
  onKeyDown?(event: KeyboardEvent): void;
  /** Receives a paste that is too long. Without it, everything is inserted. */
  onOversizedPaste?(text: string): void;
}

const dataOf = (event: ClipboardEvent | InputEvent | KeyboardEvent | null): DataTransfer | null => {
  if (event === null) return null;
  if ('clipboardData' in event) return event.clipboardData;
  return 'dataTransfer' in event ? event.dataTransfer : null;
};

const letters = new Intl.Segmenter();

/** By default, Delete would remove only the accents and vowel signs of a letter, and skip the letter itself. */
function $deleteLetterWithSigns(): boolean {
  const selection = $getSelection();
  if (!$isRangeSelection(selection) || !selection.isCollapsed() || selection.anchor.type !== 'text') return false;
  const { key, offset } = selection.anchor;
  const [letter] = letters.segment(selection.anchor.getNode().getTextContent().slice(offset));
  if (!letter || letter.segment.length < 2) return false;
  selection.focus.set(key, offset + letter.segment.length, 'text');
  selection.removeText();
  return true;
}

/** Keeps line breaks and tabs. Copied chips are inserted as their text. */
function $insertText(text: string): boolean {
  const selected = $getSelection();
  const selection = $isNodeSelection(selected) ? selected.getNodes().at(-1)?.selectNext(0, 0) : selected;
  if (!$isRangeSelection(selection)) return false;
  // Word processors and presentation programs copy a line break within a paragraph as a vertical tab.
  if (text !== '') selection.insertRawText(text.replaceAll('\v', '\n'));
  return true;
}

/**
 * If the selection reaches the edge of the field, the browser ignores Ctrl with an arrow key, and the next letter would
 * replace the selected text.
 */
function $leaveSelection({ key, ctrlKey, shiftKey }: KeyboardEvent): boolean {
  const selection = window.getSelection();
  if (ctrlKey && !shiftKey && /^Arrow(Left|Right)$/.test(key) && $isRangeSelection($getSelection()))
    selection?.collapse(selection.focusNode, selection.focusOffset);
  return false;
}

/** `host` is called for every event, because its result changes with each render. */
export const registerPlainText = (editor: LexicalEditor, host: () => PlainTextHost): (() => void) =>
  mergeRegister(
    // This Enter only ends a composition, so nothing else may handle it.
    editor.registerCommand(KEY_ENTER_COMMAND, (event) => event?.isComposing === true, COMMAND_PRIORITY_CRITICAL),
    editor.registerCommand(
      KEY_ENTER_COMMAND,
      (event) => {
        if (event?.shiftKey) return false;
        event?.preventDefault();
        if (event) host().onKeyDown?.(event);
        return true;
      },
      SEND_PRIORITY,
    ),
    // When another field has nothing left to undo, the browser continues here, even behind a dialog.
    editor.registerCommand(
      BEFORE_INPUT_COMMAND,
      (event) => {
        const isElsewhere = document.activeElement?.closest('input, textarea, [role="dialog"]');
        if (!event.inputType.startsWith('history') || !isElsewhere) return false;
        event.preventDefault();
        return true;
      },
      COMMAND_PRIORITY_CRITICAL,
    ),
    editor.registerCommand(KEY_DOWN_COMMAND, $leaveSelection, SEND_PRIORITY),
    // By default, Escape removes the focus from the field, and the text that the user types next would be lost.
    editor.registerCommand(KEY_ESCAPE_COMMAND, () => true, SEND_PRIORITY),
    editor.registerCommand(FORMAT_TEXT_COMMAND, () => true, SEND_PRIORITY),
    editor.registerCommand(
      DELETE_CHARACTER_COMMAND,
      (isBackward) => !isBackward && $deleteLetterWithSigns(),
      SEND_PRIORITY,
    ),
    editor.registerCommand(
      INSERT_PARAGRAPH_COMMAND,
      () => editor.dispatchCommand(INSERT_LINE_BREAK_COMMAND, false),
      SEND_PRIORITY,
    ),
    editor.registerCommand(
      PASTE_COMMAND,
      (event) => {
        const data = dataOf(event);
        if (!data) return false;
        // On Linux, the middle button moves the caret and pastes in the same moment.
        $catchUpWithSelection(editor);
        const text = data.getData('text/plain');
        event.preventDefault();
        // The host handles files. The text beside a copied file is only its name, but formatted text may come with a
        // picture of itself.
        if (data.files.length > 0 && data.getData('text/html') === '') return true;
        const { onOversizedPaste } = host();
        if (text.length > MAX_INLINE_PASTE_CHARS && onOversizedPaste) {
          onOversizedPaste(text);
          return true;
        }
        $addUpdateTag(PASTE_TAG);
        return $insertText(text);
      },
      DROPDOWN_PRIORITY,
    ),
    // Dictation, emoji pickers and on-screen keyboards insert several characters at once. By default, the text after a
    // line break would be lost, and after Shift+Enter, the caret would move to the next line.
    editor.registerCommand(
      BEFORE_INPUT_COMMAND,
      (event) => {
        const { inputType, data } = event;
        if (inputType !== 'insertText' || !data || data.length < 2) return false;
        $catchUpWithSelection(editor);
        if (!$insertText(data)) return false;
        event.preventDefault();
        return true;
      },
      SEND_PRIORITY,
    ),
    // The host handles dropped files. By default, they would move the caret to the pointer, perhaps into a word.
    editor.registerCommand(DROP_COMMAND, ({ dataTransfer }) => Boolean(dataTransfer?.files.length), SEND_PRIORITY),
    // Dropped text, and corrections by the spelling checker.
    editor.registerCommand(
      CONTROLLED_TEXT_INSERTION_COMMAND,
      (inserted) => {
        const text = typeof inserted === 'string' ? '' : dataOf(inserted)?.getData('text/plain');
        return text ? $insertText(text) : false;
      },
      SEND_PRIORITY,
    ),
  );
