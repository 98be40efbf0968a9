// For lists that may contain thousands of rows, all of the same height: only the rows near the visible part are
// rendered.
import { type RefObject, useCallback, useLayoutEffect, useState } from 'react';

/** Extra rows beyond both edges, so that fast scrolling shows no gaps. */
const SPARE_ROWS = 12;

function scrollerOf(list: Element): Element {
  let scroller = list.parentElement;
  while (scroller && !/auto|scroll/.test(getComputedStyle(scroller).overflowY)) scroller = scroller.parentElement;
  return scroller ?? document.documentElement;
}

/**
 * Returns the indexes of the rows to render, in order. `alwaysRendered` lists rows that are rendered even when they are
 * out of view, such as the one with the focus; -1 is ignored. Effects that scroll the list must come before this hook,
 * so that it measures the final position.
 */
export function useRowsInView(
  listRef: RefObject<HTMLElement | null>,
  count: number,
  rowHeight: number,
  alwaysRendered: readonly number[],
): number[] {
  // Initially empty, so that a list that starts out of view doesn't render any rows.
  const [range, setRange] = useState({ first: 0, last: 0 });
  const measure = useCallback(() => {
    if (!listRef.current) return;
    const scroller = scrollerOf(listRef.current);
    const above = scroller.getBoundingClientRect().top - listRef.current.getBoundingClientRect().top;
    const within = (row: number) => Math.max(0, Math.min(row, count));
    const first = within(Math.floor(above / rowHeight) - SPARE_ROWS);
    const last = within(Math.ceil((above + scroller.clientHeight) / rowHeight) + SPARE_ROWS);
    setRange((known) => (known.first === first && known.last === last ? known : { first, last }));
  }, [listRef, count, rowHeight]);
  // On every render, because content above the list may have grown or disappeared.
  useLayoutEffect(measure);
  useLayoutEffect(() => {
    const scroller = scrollerOf(listRef.current!);
    scroller.addEventListener('scroll', measure, { passive: true });
    const observer = new ResizeObserver(measure);
    observer.observe(scroller);
    return () => {
      scroller.removeEventListener('scroll', measure);
      observer.disconnect();
    };
  }, [listRef, measure]);

  const indexes = new Set(alwaysRendered.filter((index) => index >= 0 && index < count));
  for (let index = range.first; index < Math.min(count, range.last); index++) indexes.add(index);
  return [...indexes].sort((a, b) => a - b);
}
