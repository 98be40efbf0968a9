// For two buttons that replace each other, such as one that hides a pane and one that shows it again.
import type { MouseEvent } from 'react';
import { flushSync } from 'react-dom';

/** Both buttons have the attribute. The pressed one disappears, so its focus moves to the other. */
export function swapToggle({ currentTarget }: MouseEvent, attribute: string, toggle: () => void): void {
  const hadFocus = document.activeElement === currentTarget;
  flushSync(toggle);
  if (!hadFocus) return;
  // Of the other buttons, only the visible counterpart can receive the focus.
  for (const button of document.querySelectorAll<HTMLElement>(`[${attribute}]`)) {
    if (button !== currentTarget) button.focus({ preventScroll: true });
  }
}
