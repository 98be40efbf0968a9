// Where a document lies in its view.
import type { Point } from '../../viewWire';

/** A point of this document as one of the view; unknown within a frame whose surroundings are of another origin. */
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
