// Anything that appears or disappears by itself can move a button under the pointer just as the user clicks. Buttons
// whose effect can't be undone therefore ignore the pointer for a moment. Keys always reach the button with the focus.
import { useLayoutEffect } from 'react';

/** Enough time for the user to notice the change before clicking. */
const SETTLE_MS = 500;

/**
 * For the element around the buttons that must not be hit by accident. They also ignore the pointer while this element
 * has the attribute `data-settling` itself.
 */
export const SETTLING_BUTTONS = [
  '[&_button]:transition-[color,background-color,opacity]',
  '[&:is([data-settling],[data-settling]_*)_button]:pointer-events-none',
  '[&:is([data-settling],[data-settling]_*)_button]:opacity-60',
].join(' ');

let lastMove = 0;

function settle(): void {
  const move = (lastMove += 1);
  const { dataset } = document.documentElement;
  dataset.settling = '';
  // The time starts when the change is drawn, which may be later on a busy machine.
  requestAnimationFrame(() =>
    setTimeout(() => {
      if (move === lastMove) delete dataset.settling;
    }, SETTLE_MS),
  );
}

/** For a component that moves such buttons when it appears or disappears. */
export function useSettling(): void {
  useLayoutEffect(() => {
    settle();
    return settle;
  }, []);
}

/** The `ref` of an element that moves such buttons when its size changes. */
export function settleOnResize(element: HTMLDivElement): () => void {
  const resizes = new ResizeObserver(settle);
  resizes.observe(element);
  return () => resizes.disconnect();
}
