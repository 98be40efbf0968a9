// Makes the rich editing surface a plain text field: Enter belongs to the host, and whatever is pasted or dropped comes
// in as text.
import {
  $getSelection,
  $isNodeSelection,
  $isRangeSelection,
  COMMAND_PRIORITY_CRITICAL,
  COMMAND_PRIORITY_HIGH,
  COMMAND_PRIORITY_LOW,
  COMMAND_PRIORITY_NORMAL,
  CONTROLLED_TEXT_INSERTION_COMMAND,
  FORMAT_TEXT_COMMAND,
  INSERT_LINE_BREAK_COMMAND,
  INSERT_PARAGRAPH_COMMAND,
  KEY_ENTER_COMMAND,
  KEY_ESCAPE_COMMAND,
  mergeRegister,
  PASTE_COMMAND,
  PASTE_TAG,
  $addUpdateTag,
  type LexicalEditor,
} from 'lexical';

/** The longest text that a paste puts into the prompt. */
export const MAX_INLINE_PASTE_CHARS = 32_768;

// A key goes to the open list of suggestions, then to the selected chip, then to what sends, then to the surface.
const SEND_PRIORITY = COMMAND_PRIORITY_LOW;
export const CHIP_PRIORITY = COMMAND_PRIORITY_NORMAL;
export const DROPDOWN_PRIORITY = COMMAND_PRIORITY_HIGH;

export interface PlainTextHost {
  onKeyDown?(event: KeyboardEvent): void;
  /** Gets a paste that is too long; without it everything is inserted. */
  onOversizedPaste?(text: string, html?: string): void;
}

const dataOf = (event: ClipboardEvent | InputEvent | KeyboardEvent | null): DataTransfer | null => {
  if (event === null) return null;
  if ('clipboardData' in event) return event.clipboardData;
  return 'dataTransfer' in event ? event.dataTransfer : null;
};

/** Line breaks and tabs stay what they are; copied chips arrive as their text. */
function $insertText(text: string): boolean {
  const selected = $getSelection();
  const selection = $isNodeSelection(selected) ? selected.getNodes().at(-1)?.selectNext(0, 0) : selected;
  if (!$isRangeSelection(selection)) return false;
  if (text !== '') selection.insertRawText(text);
  return true;
}

/** `host` is asked at every event, for it changes with each render. */
export const registerPlainText = (editor: LexicalEditor, host: () => PlainTextHost): (() => void) =>
  mergeRegister(
    // It ends a composition, and says nothing else to anyone.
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
    // Leaving the field with Escape would lose what is typed next.
    editor.registerCommand(KEY_ESCAPE_COMMAND, () => true, SEND_PRIORITY),
    editor.registerCommand(FORMAT_TEXT_COMMAND, () => true, SEND_PRIORITY),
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
        const text = data.getData('text/plain');
        const html = data.getData('text/html');
        event.preventDefault();
        // The host takes files. Beside a copied file stands only its name; beside formatted text, a picture of it.
        if (data.files.length > 0 && html === '') return true;
        const { onOversizedPaste } = host();
        if (text.length > MAX_INLINE_PASTE_CHARS && onOversizedPaste) {
          onOversizedPaste(text, html || undefined);
          return true;
        }
        $addUpdateTag(PASTE_TAG);
        return $insertText(text);
      },
      DROPDOWN_PRIORITY,
    ),
    // Dropped text, and the spelling checker's corrections.
    editor.registerCommand(
      CONTROLLED_TEXT_INSERTION_COMMAND,
      (inserted) => {
        const text = typeof inserted === 'string' ? '' : dataOf(inserted)?.getData('text/plain');
        return text ? $insertText(text) : false;
      },
      SEND_PRIORITY,
    ),
  );
