// A sidebar's list that may hold thousands of rows: only those in sight exist, and the one that the keyboard is at.
import { useCallback, useLayoutEffect, useRef, useState, type ReactNode } from 'react';

/** That of `ROW_CLASS`. */
const ROW_HEIGHT = 30;
/** Rows drawn beyond both edges, so that quick scrolling shows no gap. */
const SPARE_ROWS = 12;

function scrollerOf(list: Element): Element {
  let scroller = list.parentElement;
  while (scroller && !/auto|scroll/.test(getComputedStyle(scroller).overflowY)) scroller = scroller.parentElement;
  return scroller ?? document.documentElement;
}

function useRowsInSight(count: number) {
  const ref = useRef<HTMLDivElement>(null);
  // Of a list that begins out of sight no row is ever drawn.
  const [range, setRange] = useState({ first: 0, last: 0 });
  const measure = useCallback(() => {
    if (!ref.current) return;
    const scroller = scrollerOf(ref.current);
    const above = scroller.getBoundingClientRect().top - ref.current.getBoundingClientRect().top;
    const within = (row: number) => Math.max(0, Math.min(row, count));
    const first = within(Math.floor(above / ROW_HEIGHT) - SPARE_ROWS);
    const last = within(Math.ceil((above + scroller.clientHeight) / ROW_HEIGHT) + SPARE_ROWS);
    setRange((known) => (known.first === first && known.last === last ? known : { first, last }));
  }, [count]);
  // At every render, since what stands above the list may have grown or gone.
  useLayoutEffect(measure);
  useLayoutEffect(() => {
    const scroller = scrollerOf(ref.current!);
    scroller.addEventListener('scroll', measure, { passive: true });
    const observer = new ResizeObserver(measure);
    observer.observe(scroller);
    return () => {
      scroller.removeEventListener('scroll', measure);
      observer.disconnect();
    };
  }, [measure]);
  return { ref, first: range.first, last: Math.min(count, range.last) };
}

interface LongListProps<T> {
  items: readonly T[];
  label: string;
  /** The row that the Tab key goes to, where it is one alone. */
  stopIndex?: number;
  /** One row, `ROW_CLASS` high. */
  draw(item: T, isStop: boolean): ReactNode;
}

export function LongList<T extends { id: string }>({ items, label, stopIndex = -1, draw }: LongListProps<T>) {
  const { ref, first, last } = useRowsInSight(items.length);
  const indexes = Array.from({ length: Math.max(0, last - first) }, (_, offset) => first + offset);
  if (stopIndex >= 0 && stopIndex < first) indexes.unshift(stopIndex);
  if (stopIndex >= Math.max(first, last) && stopIndex < items.length) indexes.push(stopIndex);
  return (
    <div ref={ref} role="list" aria-label={label} className="relative" style={{ height: items.length * ROW_HEIGHT }}>
      {indexes.map((index) => (
        <div
          key={items[index]!.id}
          role="listitem"
          aria-posinset={index + 1}
          aria-setsize={items.length}
          className="absolute inset-x-0"
          style={{ top: index * ROW_HEIGHT }}
        >
          {draw(items[index]!, index === stopIndex)}
        </div>
      ))}
    </div>
  );
}
