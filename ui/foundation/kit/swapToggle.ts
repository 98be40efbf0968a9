// Two buttons that take each other's place, such as one that folds a pane and one that brings it back.
import type { MouseEvent } from 'react';
import { flushSync } from 'react-dom';

/** Both buttons carry the attribute. The pressed one goes out of reach: its focus passes to the other. */
export function swapToggle({ currentTarget }: MouseEvent, attribute: string, toggle: () => void): void {
  const hadFocus = document.activeElement === currentTarget;
  flushSync(toggle);
  if (!hadFocus) return;
  // Of the others, only the opposite on screen can take the focus.
  for (const button of document.querySelectorAll<HTMLElement>(`[${attribute}]`)) {
    if (button !== currentTarget) button.focus({ preventScroll: true });
  }
}
