// Where the focus goes after a dialog, a menu or a popover has closed, and after a click.
//
// Usually it returns to the button that opened the dialog. But a click moves the focus to the clicked button even if the
// user is in the middle of a text. If the focus stayed there, the next words would be lost, and a space would press the
// button again. So if the pointer took the focus from a text, the text gets it back when the dialog closes, or as soon as
// the user types, unless they type into another field. Enter doesn't count as typing, because in the text it would send
// half a prompt. Letters return to the text after Tab too, because some people press it to indent a line.
import { useRef } from 'react';
import { latinKey } from '@/shared/utils/latinKey';

const COMPOSER = '[contenteditable="true"]';
const FIELD = `:is(${COMPOSER}, textarea, input:not([type="checkbox"]))`;
/** Fields for longer text: a composer, an answer to the agent, the input of a terminal. The search in code isn't one. */
const TEXT = `:is(${COMPOSER}, textarea:not(.monaco-editor *))`;
const TERMINAL = '.xterm-helper-textarea';
/** The element under a web page in the work panel. The page takes over its focus as soon as it is visible. */
const WEB_PAGE = '[data-takes-text="view"]';
/** What has the focus while the user works in a web page: the page itself or, while it is hidden, the element under it. */
const FOCUSED_PAGE = `${WEB_PAGE}, [data-view]`;

interface Place {
  element: HTMLElement;
  caret: Range | undefined;
  /** For a web page: the user was in the middle of a text, which may be a password. */
  isWriting?: boolean;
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
  // A file dialog of the shell keeps the focus. Moving the selection would lose what the user types there.
  if (document.activeElement !== field || !field.matches(COMPOSER)) return;
  const selection = document.getSelection();
  // If the text has been replaced since, for example by another project's draft, all that is left of the caret's place is
  // the field itself.
  if (caret && caret.commonAncestorContainer !== field && field.contains(caret.commonAncestorContainer))
    selection?.setBaseAndExtent(caret.startContainer, caret.startOffset, caret.endContainer, caret.endOffset);
  else selection?.collapse(field, field.childNodes.length);
}

const conversationField = () => document.querySelector<HTMLElement>(`main :is(${COMPOSER}, ${TERMINAL})`);

/** Focuses the composer or terminal of the conversation on screen. */
export function focusConversation(): void {
  const field = conversationField();
  if (field) focusField(field);
}

/**
 * Call this when the user opens or reloads a web page in the work panel. The page receives what they type next, which may
 * be a password. Until the page is visible, nothing does. A text that they are in the middle of keeps the focus.
 */
export function focusWebPage(): void {
  const focused = document.activeElement;
  const isWriting = focused?.matches(TEXT) && focused.textContent;
  // In a small window, scrolling would move a clicked button away from under the pointer.
  if (!isWriting) document.querySelector<HTMLElement>(WEB_PAGE)?.focus({ preventScroll: true });
}

function returnTo({ element: before, caret, isWriting }: Place): void {
  // The page may have been hidden in between. When it is shown again, the element under it is a new one.
  const isBack = isWriting && document.querySelector('[data-is-writing]:not([hidden])');
  const element = (isBack && document.querySelector<HTMLElement>(WEB_PAGE)) || before;
  focusField(element, caret);
  // What began in a web page never continues elsewhere. If nothing did, the user has finished with a page that is gone.
  if (element.matches(WEB_PAGE) && (isWriting || element.isConnected)) {
    const focused = document.activeElement;
    // If the page is no longer on the screen, a space in the text would press the button that hid it.
    if (focused instanceof HTMLElement && !focused.matches(FOCUSED_PAGE)) focused.blur();
    return;
  }
  // Nothing had the focus, or the field has disappeared since. A new session, for example, has a composer of its own.
  if (element === document.body || document.activeElement !== element) focusConversation();
}

interface LeftText extends Place {
  /** Since the last click, the user has pressed Tab, so a space or Enter presses a button. */
  hasTabbed?: boolean;
  /** Since the last click, the user has used a button or menu with the keyboard, so it receives the letters too. */
  usesControls?: boolean;
}

/** Where the user was writing when something else took the focus. */
let left: LeftText | undefined;

/** Focuses a group of buttons. If the user types instead of choosing one, the text goes to the conversation. */
export function focusGroup(group: HTMLElement): void {
  const element = conversationField();
  if (element) left = { element, caret: caretIn(element) };
  group.tabIndex = -1;
  group.focus();
}

const OPEN_DIALOG = '[data-slot="dialog-content"][data-state="open"]';
const openDialogAround = (element: Element) => element.closest(OPEN_DIALOG);
/** The topmost one comes last. */
export const openDialogs = () => [...document.querySelectorAll<HTMLElement>(OPEN_DIALOG)];

/** The text to continue when this element has the focus. A text behind an open dialog can't be continued. */
const textFor = (element: Element): Place | undefined =>
  left && !left.usesControls && openDialogAround(left.element) === openDialogAround(element) ? left : undefined;

const FADING_DIALOG = '[role="dialog"][data-state="closed"]';
/**
 * `[data-takes-text]` is for what isn't a field, but has the focus in place of one. A button in a composer ignores
 * letters.
 */
const takesText = (element: Element): boolean =>
  element.matches(`${FIELD}, [data-takes-text], [data-takes-text] *`) && element.closest(FADING_DIALOG) === null;

/** For example the conversation, or the pages of a document. At their end, a space can only belong to a text. */
const scrollsWithSpace = (element: Element, { shiftKey }: KeyboardEvent): boolean => {
  const rest = shiftKey ? element.scrollTop : element.scrollHeight - element.clientHeight - element.scrollTop;
  return rest > 1 && !element.matches('body, button, a, [role="menu"]');
};

document.addEventListener('focusin', () => {
  // The events of a web page don't arrive here, so every web page that has the focus counts as a text. If it loses the
  // focus without a click, the user has pressed Tab in it.
  const element = document.activeElement?.matches(FOCUSED_PAGE) && document.querySelector<HTMLElement>(WEB_PAGE);
  if (element) left = { element, caret: undefined, hasTabbed: true };
});
document.addEventListener(
  'pointerdown',
  ({ target }) => {
    const place = focusedPlace();
    if (place.element.matches(TEXT)) left = place;
    // If the place no longer exists, the click begins something new, which is for the conversation.
    else if (left)
      left = {
        element: left.element.isConnected ? left.element : document.body,
        caret: left.caret,
        // A menu may have covered the page since.
        isWriting: place.element.matches(FOCUSED_PAGE) ? place.element.matches('[data-is-writing]') : left.isWriting,
      };
    if (!left?.element.matches(`${TERMINAL}, ${WEB_PAGE}`) || !(target instanceof Element)) return;
    // After a click on the conversation, the user writes a prompt. The terminal would run it as a command.
    const composer = target.closest('main')?.querySelector<HTMLElement>(COMPOSER);
    if (!composer) return;
    focusField(composer);
    left = focusedPlace();
  },
  true,
);
document.addEventListener(
  'keydown',
  (event) => {
    const element = document.activeElement;
    const { key, ctrlKey, metaKey } = event;
    if (key === 'Tab' && element?.matches(TEXT)) left = focusedPlace();
    if (!left || !element) return;
    // A list or a menu isn't inside the dialog that it belongs to.
    const place = textFor(openDialogs().at(-1) ?? element);
    // The text behind a dialog is continued after the dialog has closed, whatever the user does in it.
    if (!place) return;
    // The next key shows whether the user wants to write or to press a button.
    if (key === 'Tab') {
      left.hasTabbed = true;
      return;
    }
    const isPressing = left.hasTabbed && (key === ' ' || key === 'Enter');
    // Pasting counts too.
    const isText = key.length === 1 && (latinKey(event) === 'v' || !(ctrlKey || metaKey));
    const isScrolling = key === ' ' && scrollsWithSpace(element, event);
    if (isText && !isPressing && !isScrolling && !takesText(element)) {
      // The browser inserts the letter into the element that has the focus after this event.
      returnTo(place);
      // A modal menu keeps the focus, and jumps to the entry that begins with the letter.
      if (document.activeElement !== element) event.stopPropagation();
    }
    // The arrow keys often only scroll.
    const isMoving = key.startsWith('Arrow') && element.closest('button, [role="menu"]');
    if (isPressing || isMoving) left.usesControls = true;
    if (document.activeElement?.matches(TEXT)) left = undefined;
  },
  true,
);

/**
 * A dialog that has the focus itself contains nothing that could take it. The button of a menu has it if a second click
 * has closed the menu. Enter would open the menu again.
 */
const isFocusLost = (): boolean => document.activeElement?.matches('body, [role="dialog"], [aria-haspopup]') ?? true;

/** Every surface in `kit/` that takes the focus uses this, so that nothing built from them has to care. */
export function useReturnFocus() {
  const place = useRef<Place>(undefined);
  return {
    /** Call this before anything in the surface takes the focus. */
    remember(): void {
      const focused = focusedPlace();
      // The user may be typing in a field already.
      place.current = focused.element.matches(FIELD) ? focused : (textFor(focused.element) ?? focused);
    },
    /**
     * Use this as `onCloseAutoFocus`. If it doesn't prevent the event's default, the opener has to receive the focus.
     * If the user has already moved the focus elsewhere, it stays there.
     */
    returnFocus(event: Event): void {
      const target = place.current ?? focusedPlace();
      if (isFocusLost() && target.element.matches(`body, ${TEXT}, ${WEB_PAGE}`)) returnTo(target);
      if (!isFocusLost()) event.preventDefault();
    },
  };
}
