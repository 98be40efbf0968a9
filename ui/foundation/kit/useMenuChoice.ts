// For a menu whose entries open dialogs. A dialog gives the focus back to where it found it, and that must not be an
// entry that is gone: what was chosen happens once the menu has closed and its button has the focus.
import { useRef } from 'react';
import { keepNewFocus } from './keepNewFocus';

/** `button` belongs on the menu's trigger, `onCloseAutoFocus` on its content, and `choose(act)` is an entry's `onSelect`. */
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
