// Streamed text may get shorter for a moment while its Markdown is parsed again. Its row then keeps the previous
// height, and returns to its natural height once the text stays shorter or is complete.
import { useEffect, useLayoutEffect, useRef, type RefObject } from 'react';
import { prefersReducedMotion } from '@/ui/foundation/kit/reducedMotion';

const RELEASE_MS = 120;
/** If this many renders in a row are shorter, the text stays shorter, for example because a diagram has been drawn. */
const LAPSE_RENDERS = 3;
const NOTHING_HELD = { height: 0, width: 0, shorterRenders: 0 };

export function useMonotonicHeight(streaming: boolean): RefObject<HTMLDivElement | null> {
  const ref = useRef<HTMLDivElement>(null);
  const held = useRef({ ...NOTHING_HELD });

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
    held.current = { ...NOTHING_HELD };
  });

  useEffect(() => {
    const row = ref.current;
    if (!row || !streaming) return;
    // In a wider window, the text needs fewer lines, and a row that keeps its height would end with a gap.
    const resizes = new ResizeObserver(() => {
      if (row.clientWidth !== held.current.width) row.style.minHeight = '';
    });
    resizes.observe(row);
    return () => resizes.disconnect();
  }, [streaming]);
  return ref;
}

const naturalHeight = (row: HTMLElement): number => row.firstElementChild?.scrollHeight ?? 0;

/** Doesn't change the style of a row that has grown, because the browser would have to lay it out once more. */
function hold(row: HTMLElement, held: typeof NOTHING_HELD): void {
  const width = row.clientWidth;
  const height = naturalHeight(row);
  const isShorter = width === held.width && height < held.height;
  held.shorterRenders = isShorter ? held.shorterRenders + 1 : 0;
  if (isShorter && held.shorterRenders < LAPSE_RENDERS) return;
  if (height < held.height) row.style.minHeight = '';
  held.height = height;
  held.width = width;
}

function settle(row: HTMLElement, held: number): void {
  const natural = naturalHeight(row);
  if (natural >= held || prefersReducedMotion()) return;
  row.animate([{ minHeight: `${held}px` }, { minHeight: `${natural}px` }], {
    duration: RELEASE_MS,
    easing: 'ease-out',
  });
}
