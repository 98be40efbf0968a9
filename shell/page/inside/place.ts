// Converts positions in a document to positions in its view.
import type { Point } from '../../viewWire';

/**
 * Returns the position in the view for a point in this document. Unknown if the document is in a frame and the
 * surrounding page has another origin.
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
