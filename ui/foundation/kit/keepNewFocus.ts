// Where the focus goes when a menu or a popover has faded out.
import { useRef } from 'react';

/** As `onCloseAutoFocus`: the trigger gets the focus back, unless the user has moved on meanwhile. */
export function keepNewFocus(event: Event): void {
  if (document.activeElement !== document.body) event.preventDefault();
}

/** The focus and the caret in a text, which a field in the menu takes away. */
function rememberPlace(): () => void {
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
 * For a menu beside a text: back to where the user was when the pointer opened it. On the button, a typed blank would
 * open it again.
 */
export function useWayBack() {
  const goBack = useRef<() => void>(undefined);
  return {
    /** As the trigger's `onPointerDown`. */
    remember: () => void (goBack.current ??= rememberPlace()),
    /** As the menu's `onCloseAutoFocus`. */
    returnFocus(event: Event) {
      if (document.activeElement === document.body) goBack.current?.();
      goBack.current = undefined;
      keepNewFocus(event);
    },
  };
}
