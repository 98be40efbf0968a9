// Zooms by pinching, or with the wheel while Ctrl or Command is held. The point under the pointer stays in place.
import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { MAX_SCALE, MIN_SCALE } from './zoom';

/** Each unit of wheel movement changes the scale by about 1%. */
const PINCH_SENSITIVITY = 0.01;

/** A point of a page that keeps its place in the window while the page changes its size. */
interface Anchor {
  page: Element;
  x: number;
  y: number;
  offsetX: number;
  offsetY: number;
  /** The scale at which the offsets were measured. */
  scale: number;
}

/** Gaps between pages don't scale, so anchor relative to the page under the pointer, not to the whole document. */
function anchorAt(content: Element, x: number, y: number, scale: number): Anchor {
  const page = [...content.children].findLast((child) => child.getBoundingClientRect().top <= y) ?? content;
  const { left, top } = page.getBoundingClientRect();
  return { page, x, y, offsetX: x - left, offsetY: y - top, scale };
}

/**
 * `pane` is the scroller, and its first child contains the pages. The returned function sets the scale for all other
 * controls, and keeps the content at the pane's upper left corner in place.
 */
export function usePinchZoom(
  pane: HTMLElement | null,
  scale: number,
  onScaleChange: (scale: number) => void,
): (scale: number) => void {
  const anchor = useRef<Anchor>(null);
  /** The last requested scale. Several wheel events may arrive before the first one has been drawn. */
  const requestedScale = useRef(scale);

  const onWheel = useEffectEvent((event: WheelEvent) => {
    const content = pane?.firstElementChild;
    if (!content || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    const last = requestedScale.current;
    const wanted = last * Math.exp(-event.deltaY * PINCH_SENSITIVITY);
    const next = Math.min(Math.max(MAX_SCALE, last), Math.max(Math.min(MIN_SCALE, last), wanted));
    if (next === last) return;
    anchor.current = anchorAt(content, event.clientX, event.clientY, scale);
    requestedScale.current = next;
    onScaleChange(next);
  });

  useEffect(() => {
    if (!pane) return;
    const listener = (event: WheelEvent) => onWheel(event);
    // A listener from React is passive, so it could not keep the browser from zooming the whole window.
    pane.addEventListener('wheel', listener, { passive: false });
    return () => pane.removeEventListener('wheel', listener);
  }, [pane]);

  useLayoutEffect(() => {
    requestedScale.current = scale;
    if (!anchor.current || !pane) return;
    const { page, x, y, offsetX, offsetY, scale: before } = anchor.current;
    anchor.current = null;
    const { left, top } = page.getBoundingClientRect();
    pane.scrollBy({
      left: left + (offsetX * scale) / before - x,
      top: top + (offsetY * scale) / before - y,
      behavior: 'instant',
    });
  }, [pane, scale]);

  return (next) => {
    const content = pane?.firstElementChild;
    if (content && next !== scale) {
      const { left, top } = pane.getBoundingClientRect();
      anchor.current = anchorAt(content, left, top, scale);
    }
    onScaleChange(next);
  };
}
