// How wide the columns of a grid are until the user drags them.
import { useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';

export const MIN_COLUMN_WIDTH = 60;
const DEFAULT_COLUMN_WIDTH = 150;
/** Kept free when the last column fills the container, lest a rounded width makes it scroll. */
const COLLAPSED_BORDER_ALLOWANCE = 1;

/** The last column takes what the others leave. */
export function estimateWidths(columnCount: number, containerWidth: number): number[] {
  const widths = Array.from({ length: columnCount }, () => DEFAULT_COLUMN_WIDTH);
  const rest = containerWidth - DEFAULT_COLUMN_WIDTH * (columnCount - 1) - COLLAPSED_BORDER_ALLOWANCE;
  if (columnCount > 0) widths[columnCount - 1] = Math.max(DEFAULT_COLUMN_WIDTH, rest);
  return widths;
}

/** The room inside an element, without its scroll bar; 0 until it has been measured. */
export function useContainerWidth(element: HTMLElement | null): number {
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    if (!element) return;
    // The first report comes before the first paint. To ask the element itself would have each of a text's many grids
    // laid out at once, also those far from view.
    const observer = new ResizeObserver(([entry]) =>
      flushSync(() => setWidth(Math.floor(entry?.contentRect.width ?? 0))),
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [element]);
  return width;
}
