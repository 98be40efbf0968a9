// Anything that appears or disappears by itself can move a button under the pointer just as the user clicks. Buttons
// whose effect can't be undone therefore ignore the pointer until they have been in the same place for a moment. Keys
// always reach the button with the focus.
import type { ComponentProps, MouseEvent } from 'react';
import { cn } from './cn';

/** Enough time for the user to notice the change before clicking. */
const SETTLE_MS = 500;

const PAUSED_BUTTONS = [
  '[&_button]:transition-[color,background-color,opacity]',
  '[&:is([data-settling],[data-settling]_*)_button]:pointer-events-none',
  '[&:is([data-settling],[data-settling]_*)_button]:opacity-60',
].join(' ');

/** During the pause, the element around the buttons receives the click. It would take the focus and select text. */
function keepFocus(event: MouseEvent): void {
  const isText = event.target instanceof HTMLTextAreaElement;
  if (event.currentTarget.closest('[data-settling]') && !isText) event.preventDefault();
}

/** These buttons also ignore the pointer while an element around them has the attribute `data-settling`. */
export const SettlingButtons = ({ className, ...props }: ComponentProps<'div'>) => (
  <div ref={pauseAfterMoves} onMouseDown={keepFocus} className={cn(PAUSED_BUTTONS, className)} {...props} />
);

const checks = new Set<() => void>();

function checkAll(): void {
  // When an element disappears, React calls this before it is gone.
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

/** The browser prepares a few frames in advance. By the time the fifth one begins, the first is on the screen. */
function whenShown(run: () => void, frame = 1): void {
  requestAnimationFrame(() => (frame === 5 ? run() : whenShown(run, frame + 1)));
}

function pauseAfterMoves(element: HTMLDivElement): () => void {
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
    // On a busy machine, the user may see the change much later.
    whenShown(() => setTimeout(end, SETTLE_MS));
  };
  checks.add(check);
  const stop = movesButtons(element);
  return () => {
    stop();
    checks.delete(check);
  };
}
