// Converts positions in a document to positions in its view.
import type { Point } from '../../viewWire';

/**
 * Returns the position in the view for a point in this document, or `undefined` if the document is in a frame of a page
 * with another origin.
 */
export function toViewPoint({ x, y }: Point): Point | undefined {
  const point = { x, y };
  for (let inner: Window = window; inner !== window.top; inner = inner.parent) {
    const frame = inner.frameElement;
    if (!frame) return undefined;
    const rect = frame.getBoundingClientRect();
    point.x += rect.x + frame.clientLeft;
    point.y += rect.y + frame.clientTop;
  }
  return point;
}
