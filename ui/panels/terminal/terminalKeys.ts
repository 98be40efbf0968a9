// The few keys that the terminal's widget doesn't pass on unchanged.
import { latinKey } from '@/shared/utils/latinKey';

const ALT_LEFT_SEQUENCE = '\x1bb';
const ALT_RIGHT_SEQUENCE = '\x1bf';

/**
 * Returns what the widget would type for a key, for keys that are pressed before the widget exists. Empty for a key
 * that types no text.
 */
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

/** The widget expects false if the key has been handled. */
type KeyHandler = (event: KeyboardEvent) => boolean;

/** Alt with the left or right arrow key jumps over a word. */
export const altArrowKeyHandler =
  (writeToPty: (data: string) => void): KeyHandler =>
  ({ type, key, altKey, ctrlKey, metaKey, shiftKey }) => {
    if (type !== 'keydown' || !altKey || ctrlKey || metaKey || shiftKey) return true;
    if (key !== 'ArrowLeft' && key !== 'ArrowRight') return true;
    writeToPty(key === 'ArrowLeft' ? ALT_LEFT_SEQUENCE : ALT_RIGHT_SEQUENCE);
    return false;
  };

/** Copies with Ctrl+Shift+C, because Ctrl+C belongs to the program. */
export const copyKeyHandler =
  (copy: () => void): KeyHandler =>
  (event) => {
    const { type, altKey, ctrlKey, metaKey, shiftKey } = event;
    if (latinKey(event) !== 'c' || !ctrlKey || !shiftKey || altKey || metaKey) return true;
    if (type === 'keydown') copy();
    return false;
  };

export const LEAVE_HINT = 'Shift+Escape to leave';

/** Leaves the terminal with Shift+Escape, because Tab and Escape belong to the shell. */
export const leaveKeyHandler =
  (leave: () => void): KeyHandler =>
  ({ type, key, altKey, ctrlKey, metaKey, shiftKey }) => {
    if (key !== 'Escape' || !shiftKey || altKey || ctrlKey || metaKey) return true;
    if (type === 'keydown') leave();
    return false;
  };
