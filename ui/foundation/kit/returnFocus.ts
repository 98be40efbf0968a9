// Where the focus goes after a dialog, a menu or a popover has closed.
//
// Usually it returns to the button that opened it. But a click moves the focus to the clicked button even if the user is
// in the middle of a text. If the focus stayed there, the next space would press the button again. So if the pointer took
// the focus from a text, the text gets it back.
import { useRef } from 'react';

const COMPOSER = '[contenteditable="true"]';
/** Fields for longer text: a composer, an answer to the agent, the input of a terminal. */
const TEXT = `:is(${COMPOSER}, textarea)`;

interface Place {
  element: HTMLElement;
  caret: Range | undefined;
}

function caretIn(field: HTMLElement): Range | undefined {
  const selection = document.getSelection();
  const isInside = selection?.anchorNode && field.contains(selection.anchorNode);
  return isInside ? selection.getRangeAt(0).cloneRange() : undefined;
}

function focusedPlace(): Place {
  const element = document.activeElement instanceof HTMLElement ? document.activeElement : document.body;
  return { element, caret: caretIn(element) };
}

/** Without a known caret, the user continues at the end of the text. */
function focusField(field: HTMLElement, caret = caretIn(field)): void {
  field.focus({ preventScroll: true });
  if (!field.matches(COMPOSER)) return;
  const selection = document.getSelection();
  if (caret && field.contains(caret.commonAncestorContainer))
    selection?.setBaseAndExtent(caret.startContainer, caret.startOffset, caret.endContainer, caret.endOffset);
  else selection?.collapse(field, field.childNodes.length);
}

/** Focuses the composer or terminal of the conversation on screen. */
export function focusConversation(): void {
  const field = document.querySelector<HTMLElement>(`main :is(${COMPOSER}, .xterm-helper-textarea)`);
  if (field) focusField(field);
}

/** Where the user was writing when the pointer took the focus. The next key press ends this. */
let left: Place | undefined;

document.addEventListener(
  'pointerdown',
  () => {
    const place = focusedPlace();
    if (place.element.matches(TEXT)) left = place;
  },
  true,
);
document.addEventListener('keydown', () => (left = undefined), true);

/** A dialog that has the focus itself contains nothing that could take it. */
const isFocusLost = (): boolean => document.activeElement?.matches('body, [role="dialog"]') ?? true;

/** Every surface in `kit/` that takes the focus uses this, so that nothing built from them has to care. */
export function useReturnFocus() {
  const place = useRef<Place>(undefined);
  return {
    /** Call this before anything in the surface takes the focus. */
    remember(): void {
      const focused = focusedPlace();
      // The user may be typing in one of these already. `[data-view]` is a page in a browser tab.
      const isField = focused.element.matches(`input, [data-view], ${TEXT}`);
      place.current = isField ? focused : (left ?? focused);
      left = undefined;
    },
    /**
     * Use this as `onCloseAutoFocus`. If it doesn't prevent the event's default, the opener has to receive the focus.
     * If the user has already moved the focus elsewhere, it stays there.
     */
    returnFocus(event: Event): void {
      const { element, caret } = place.current ?? focusedPlace();
      if (isFocusLost()) {
        if (element.matches(TEXT) && element.isConnected) focusField(element, caret);
        // Nothing had the focus, or the composer has been replaced since, for example by that of a new session.
        else if (element.matches(`body, ${TEXT}`)) focusConversation();
      }
      if (!isFocusLost()) event.preventDefault();
    },
  };
}
