// A button may disappear when the user presses it with a key, and the focus then moves elsewhere, often to the composer.
// If the user still holds the key down, or presses it again because nothing seems to happen, that isn't meant for what
// has the focus now. Above all, it must not send a half-written prompt.

/** A press that follows another within this time is meant for the same element. */
const SAME_TARGET_MS = 700;

const COMPOSER = '[contenteditable]';
/** Where Enter sends what the user has written: the composer, or an answer to the agent. */
const MESSAGE = `${COMPOSER}, [data-request] textarea`;

const CLOSED_DIALOG = '[data-slot="dialog-content"][data-state="closed"]';

interface Press {
  target: Element;
  time: number;
}

/** The last key press, if the user hasn't done anything else since. */
let last: Press | undefined;

/** The pressed element may only disappear later, for example when the agent has stopped. The time starts again then. */
const removals = new MutationObserver(() => {
  if (last?.target.isConnected) return;
  removals.disconnect();
  if (last) last.time = performance.now();
});

function forget(): void {
  last = undefined;
}

function isSecondPress(first: Press, target: Element, time: number): boolean {
  if (time - first.time > SAME_TARGET_MS) return false;
  // The focus has returned to the button that opened the dialog, and the press would open it again.
  if (first.target.closest(CLOSED_DIALOG)) return true;
  // A menu closes immediately, and a sent prompt leaves the composer immediately, so there is no reason to press twice.
  return target.matches(MESSAGE) && !first.target.closest(`[role="menu"], ${COMPOSER}`);
}

function onKeyDown(event: KeyboardEvent): void {
  const { key, target, repeat, isComposing, timeStamp: time } = event;
  if (!(target instanceof Element) || isComposing) return forget();
  if (key !== 'Enter' && !(key === ' ' && target.matches('button'))) return forget();
  if (last && last.target !== target && (repeat || isSecondPress(last, target, time))) {
    last.time = time;
    event.preventDefault();
    event.stopImmediatePropagation();
  } else {
    last = { target, time };
    if (!target.matches(COMPOSER)) removals.observe(document, { childList: true, subtree: true });
  }
}

/** Ignores such presses in the whole page. */
export function ignoreStrayPresses(): void {
  document.addEventListener('keydown', onKeyDown, true);
  document.addEventListener('pointerdown', forget, true);
  // Text can also arrive without keys, for example from dictation. A line break is the Enter itself.
  document.addEventListener('beforeinput', ({ inputType }) => inputType !== 'insertLineBreak' && forget(), true);
}

export const wasPressedIn = (element: Element): boolean => last !== undefined && element.contains(last.target);
