// Streamed text may get shorter for a moment while its Markdown is parsed again. Its row then keeps the previous
// height, and returns to its natural height once the text is complete.
import { useLayoutEffect, useRef, type RefObject } from 'react';
import { prefersReducedMotion } from '@/ui/foundation/kit/reducedMotion';

const RELEASE_MS = 120;

export function useMonotonicHeight(streaming: boolean): RefObject<HTMLDivElement | null> {
  const ref = useRef<HTMLDivElement>(null);
  const held = useRef({ height: 0, width: 0 });

  // Runs after each render of the row, before it is painted.
  useLayoutEffect(() => {
    const row = ref.current;
    if (!row || (!streaming && held.current.height === 0)) return;
    // This comes before any measurement: if the row is shorter even for a moment, a view at the end scrolls up.
    row.style.minHeight = `${held.current.height}px`;
    // Nothing can visibly jump while the row is out of view, and measuring it would force the browser to lay it out.
    const isInView = row.checkVisibility?.({ contentVisibilityAuto: true }) ?? true;
    if (streaming) {
      if (isInView) hold(row, held.current);
      return;
    }
    if (isInView) settle(row, held.current.height);
    row.style.minHeight = '';
    held.current = { height: 0, width: 0 };
  });
  return ref;
}

const naturalHeight = (row: HTMLElement): number => row.firstElementChild?.scrollHeight ?? 0;

/** The row only stays held while its text is shorter. Otherwise it would be too high once the window gets wider. */
function hold(row: HTMLElement, held: { height: number; width: number }): void {
  const width = row.clientWidth;
  const height = naturalHeight(row);
  if (width === held.width && height < held.height) return;
  held.height = height;
  held.width = width;
  row.style.minHeight = '';
}

function settle(row: HTMLElement, held: number): void {
  const natural = naturalHeight(row);
  if (natural >= held || prefersReducedMotion()) return;
  row.animate([{ minHeight: `${held}px` }, { minHeight: `${natural}px` }], {
    duration: RELEASE_MS,
    easing: 'ease-out',
  });
}
