// A sidebar's list that may hold thousands of rows: only those in sight exist, and the one that the keyboard is at.
import { type ReactNode, useRef } from 'react';
import { useRowsInSight } from '@/ui/foundation/kit/useRowsInSight';

/** That of `ROW_CLASS`. */
const ROW_HEIGHT = 30;
interface LongListProps<T> {
  items: readonly T[];
  label: string;
  /** The row that the Tab key goes to, where it is one alone. */
  stopIndex?: number;
  /** One row, `ROW_CLASS` high. */
  draw(item: T, isStop: boolean): ReactNode;
}

export function LongList<T extends { id: string }>({ items, label, stopIndex = -1, draw }: LongListProps<T>) {
  const ref = useRef<HTMLDivElement>(null);
  const indexes = useRowsInSight(ref, items.length, ROW_HEIGHT, [stopIndex]);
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
