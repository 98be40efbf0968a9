// Determines the widths of a grid's columns until the user drags them.
import { useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';

export const MIN_COLUMN_WIDTH = 60;
const DEFAULT_COLUMN_WIDTH = 150;
/** Stays free when the last column fills the container, so that a rounded width doesn't make the grid scroll. */
const COLLAPSED_BORDER_ALLOWANCE = 1;

/** The last column takes the remaining space. */
export function estimateWidths(columnCount: number, containerWidth: number): number[] {
  const widths = Array.from({ length: columnCount }, () => DEFAULT_COLUMN_WIDTH);
  const rest = containerWidth - DEFAULT_COLUMN_WIDTH * (columnCount - 1) - COLLAPSED_BORDER_ALLOWANCE;
  if (columnCount > 0) widths[columnCount - 1] = Math.max(DEFAULT_COLUMN_WIDTH, rest);
  return widths;
}

/** The space inside an element, without its scroll bar. It is 0 until it has been measured. */
export function useContainerWidth(element: HTMLElement | null): number {
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    if (!element) return;
    // The first report arrives before the first paint. Measuring the element directly would lay out all grids of a
    // document at the same time, including those far from the view.
    const observer = new ResizeObserver(([entry]) =>
      flushSync(() => setWidth(Math.floor(entry?.contentRect.width ?? 0))),
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [element]);
  return width;
}
