// Anything that appears or disappears by itself can move a button under the pointer just as the user clicks. Buttons
// whose effect can't be undone therefore ignore the pointer until they have been in the same place for a moment. Keys
// always reach the button with the focus.

/** Enough time for the user to notice the change before clicking. */
const SETTLE_MS = 500;

/**
 * For the element with the `ref` `settling`. Its buttons also ignore the pointer while an element around it has the
 * attribute `data-settling`.
 */
export const SETTLING_BUTTONS = [
  '[&_button]:transition-[color,background-color,opacity]',
  '[&:is([data-settling],[data-settling]_*)_button]:pointer-events-none',
  '[&:is([data-settling],[data-settling]_*)_button]:opacity-60',
].join(' ');

const checks = new Set<() => void>();

function checkAll(): void {
  // React calls this before it has removed an element.
  queueMicrotask(() => checks.forEach((check) => check()));
}

/** The `ref` of an element that moves such buttons when it appears, disappears or changes its size. */
export function movesButtons(element: HTMLDivElement): () => void {
  checkAll();
  const resizes = new ResizeObserver(checkAll);
  resizes.observe(element);
  return () => {
    resizes.disconnect();
    checkAll();
  };
}

/** The `ref` of the element around such buttons. */
export function settling(element: HTMLDivElement): () => void {
  const measure = () => {
    const { x, y, width, height } = element.getBoundingClientRect();
    return [x, y, width, height].map(Math.round).join();
  };
  let place = '';
  let lastMove = 0;
  const check = () => {
    const now = measure();
    if (now === place) return;
    place = now;
    element.dataset.settling = '';
    const move = (lastMove += 1);
    const end = () => {
      if (move !== lastMove) return;
      // An animation or the user's scrolling may have moved it since.
      place = measure();
      delete element.dataset.settling;
    };
    // The time starts when the change is drawn, which may be later on a busy machine.
    requestAnimationFrame(() => setTimeout(end, SETTLE_MS));
  };
  const keepFocus = (event: MouseEvent) => {
    // The element around the button receives the click instead. It would take the focus and select text.
    const isText = event.target instanceof HTMLTextAreaElement;
    if (element.closest('[data-settling]') && !isText) event.preventDefault();
  };
  element.addEventListener('mousedown', keepFocus);
  checks.add(check);
  const stop = movesButtons(element);
  return () => {
    stop();
    element.removeEventListener('mousedown', keepFocus);
    checks.delete(check);
  };
}
