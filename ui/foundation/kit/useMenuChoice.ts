// For a menu whose entries open dialogs. A dialog returns the focus to where it was, and that must not be a menu entry
// that no longer exists. So the chosen action only runs after the menu has closed and returned the focus.
import { useRef } from 'react';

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
      if (!chosen.current) return;
      if (!event.defaultPrevented) button.current?.focus();
      event.preventDefault();
      chosen.current();
      chosen.current = undefined;
    },
  };
}
