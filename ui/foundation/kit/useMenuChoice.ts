// For a menu whose entries open dialogs. A dialog returns the focus to where it was, and that must not be a menu entry
// that no longer exists. So the chosen action only runs after the menu has closed and its button has the focus.
import { useRef } from 'react';
import { keepNewFocus } from './keepNewFocus';

/**
 * Pass `button` to the menu's trigger, `onCloseAutoFocus` to its content, and `choose(act)` to an entry's `onSelect`.
 */
export function useMenuChoice() {
  const button = useRef<HTMLButtonElement>(null);
  const chosen = useRef<() => void>(undefined);
  return {
    button,
    choose: (act: () => void) => () => void (chosen.current = act),
    onCloseAutoFocus(event: Event): void {
      if (!chosen.current) return keepNewFocus(event);
      event.preventDefault();
      button.current?.focus();
      chosen.current();
      chosen.current = undefined;
    },
  };
}
