// Where the focus goes after a menu or a popover has closed.
import { useRef } from 'react';

/** Use this as `onCloseAutoFocus`: the trigger gets the focus back, unless the user has already moved it elsewhere. */
export function keepNewFocus(event: Event): void {
  if (document.activeElement !== document.body) event.preventDefault();
}

/**
 * Remembers the focused text field and its caret, because a field in the menu will take the focus. The returned
 * function restores both.
 */
function rememberFocus(): () => void {
  const field = document.activeElement;
  if (!field?.matches('input, textarea, [contenteditable]')) return () => {};
  const selection = document.getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined;
  return () => {
    if (!(field instanceof HTMLElement)) return;
    field.focus({ preventScroll: true });
    if (!range || !field.isContentEditable || !field.contains(range.commonAncestorContainer)) return;
    selection?.setBaseAndExtent(range.startContainer, range.startOffset, range.endContainer, range.endOffset);
  };
}

/**
 * For a menu beside a text field: returns the focus to where it was when the pointer opened the menu. If the menu's
 * button had the focus instead, typing a space would open the menu again.
 */
export function useReturnFocus() {
  const goBack = useRef<() => void>(undefined);
  return {
    /** Use this as the trigger's `onPointerDown`. */
    remember: () => void (goBack.current ??= rememberFocus()),
    /** Use this as the menu's `onCloseAutoFocus`. */
    returnFocus(event: Event) {
      if (document.activeElement === document.body) goBack.current?.();
      goBack.current = undefined;
      keepNewFocus(event);
    },
  };
}
