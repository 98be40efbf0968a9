// A long sidebar list. It only renders the visible rows and the row that Tab focuses.
import { type ReactNode, useRef } from 'react';
import { useRowsInView } from '@/ui/foundation/kit/useRowsInView';

/** Must match `ROW_CLASS`. */
const ROW_HEIGHT = 30;
interface LongListProps<T> {
  /** The place of an undefined item stays empty. */
  items: readonly (T | undefined)[];
  label: string;
  /** The one row that Tab focuses, if the list has such a row. */
  stopIndex?: number;
  /** Renders a row with the height of `ROW_CLASS`. */
  draw(item: T, isStop: boolean): ReactNode;
}

export function LongList<T extends { id: string }>({ items, label, stopIndex = -1, draw }: LongListProps<T>) {
  const ref = useRef<HTMLDivElement>(null);
  const indexes = useRowsInView(ref, items.length, ROW_HEIGHT, [stopIndex]);
  return (
    <div ref={ref} role="list" aria-label={label} className="relative" style={{ height: items.length * ROW_HEIGHT }}>
      {indexes.map((index) => {
        const item = items[index];
        return (
          item && (
            <div
              key={item.id}
              role="listitem"
              aria-posinset={index + 1}
              aria-setsize={items.length}
              className="absolute inset-x-0"
              style={{ top: index * ROW_HEIGHT }}
            >
              {draw(item, index === stopIndex)}
            </div>
          )
        );
      })}
    </div>
  );
}
