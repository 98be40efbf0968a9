// Which rows of a list exist when it may hold thousands of them, all equally high: those near the visible part.
import { type RefObject, useCallback, useLayoutEffect, useState } from 'react';

/** Rows drawn beyond both edges, so that quick scrolling shows no gap. */
const SPARE_ROWS = 12;

function scrollerOf(list: Element): Element {
  let scroller = list.parentElement;
  while (scroller && !/auto|scroll/.test(getComputedStyle(scroller).overflowY)) scroller = scroller.parentElement;
  return scroller ?? document.documentElement;
}

/**
 * Gives their indexes in order. `alwaysDrawn` names rows that exist also out of sight, such as the keyboard's; -1 is no
 * row. Effects that scroll the list come before this hook, so that it finds the list where they have left it.
 */
export function useRowsInSight(
  listRef: RefObject<HTMLElement | null>,
  count: number,
  rowHeight: number,
  alwaysDrawn: readonly number[],
): number[] {
  // Of a list that begins out of sight no row is ever drawn.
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
  // At every render, since what stands above the list may have grown or gone.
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

  const indexes = new Set(alwaysDrawn.filter((index) => index >= 0 && index < count));
  for (let index = range.first; index < Math.min(count, range.last); index++) indexes.add(index);
  return [...indexes].sort((a, b) => a - b);
}
