// Opening a long conversation mounts thousands of texts at once, and drawing them all would hold the window up for
// seconds. So only so much is drawn at once; the rest stands there as plain text, which can be searched, and is drawn
// before the user gets to it.
import { flushSync } from 'react-dom';

const CHARS_AT_ONCE = 30_000;
const NEWEST_BEFORE_PAINT = 10;

let charsAtOnce = 0;

/** Whether a text that is mounted now is drawn right away. */
export function isDrawnAtOnce(chars: number): boolean {
  if (charsAtOnce === 0) queueMicrotask(() => (charsAtOnce = 0));
  const isWithin = charsAtOnce < CHARS_AT_ONCE;
  charsAtOnce += chars;
  return isWithin;
}

const waiting = new Map<Element, () => void>();
let observer: IntersectionObserver | undefined;

function drawNewest(): void {
  for (const draw of [...waiting.values()].slice(-NEWEST_BEFORE_PAINT)) draw();
}

/** Calls `draw` when the element comes near the visible part of the page; gives the way to call it off. */
export function drawWhenNear(element: Element, draw: () => void): () => void {
  observer ??= new IntersectionObserver(
    (entries) => entries.filter((entry) => entry.isIntersecting).forEach((entry) => waiting.get(entry.target)?.()),
    { rootMargin: '1000px 0px', scrollMargin: '1000px 0px' } as IntersectionObserverInit,
  );
  // A conversation opens at its end, which is drawn before anything is painted.
  if (waiting.size === 0) queueMicrotask(() => flushSync(drawNewest));
  waiting.set(element, draw);
  observer.observe(element);
  return () => {
    waiting.delete(element);
    observer?.unobserve(element);
  };
}
