// The few keys that the terminal's widget does not pass on as they are.

const ALT_LEFT_SEQUENCE = '\x1bb';
const ALT_RIGHT_SEQUENCE = '\x1bf';

/** What the widget would type for a key, for those that are pressed before there is one; empty for all but text. */
export function typedText({
  key,
  altKey,
  ctrlKey,
  metaKey,
}: Pick<KeyboardEvent, 'key' | 'altKey' | 'ctrlKey' | 'metaKey'>): string {
  if (altKey || ctrlKey || metaKey) return '';
  if (key === 'Enter') return '\r';
  if (key === 'Backspace') return '\x7f';
  return key.length === 1 ? key : '';
}

/** As the widget asks: false when the key has been dealt with. */
type KeyHandler = (event: KeyboardEvent) => boolean;

/** Alt with an arrow jumps over a word. */
export const altArrowKeyHandler =
  (writeToPty: (data: string) => void): KeyHandler =>
  ({ type, key, altKey, ctrlKey, metaKey, shiftKey }) => {
    if (type !== 'keydown' || !altKey || ctrlKey || metaKey || shiftKey) return true;
    if (key !== 'ArrowLeft' && key !== 'ArrowRight') return true;
    writeToPty(key === 'ArrowLeft' ? ALT_LEFT_SEQUENCE : ALT_RIGHT_SEQUENCE);
    return false;
  };

/** Ctrl+C is the program's. */
export const copyKeyHandler =
  (copy: () => void): KeyHandler =>
  ({ type, key, altKey, ctrlKey, metaKey, shiftKey }) => {
    if (key.toLowerCase() !== 'c' || !ctrlKey || !shiftKey || altKey || metaKey) return true;
    if (type === 'keydown') copy();
    return false;
  };

export const LEAVE_HINT = 'Shift+Escape to leave';

/** Tab and Escape are the shell's. */
export const leaveKeyHandler =
  (leave: () => void): KeyHandler =>
  ({ type, key, altKey, ctrlKey, metaKey, shiftKey }) => {
    if (key !== 'Escape' || !shiftKey || altKey || ctrlKey || metaKey) return true;
    if (type === 'keydown') leave();
    return false;
  };
