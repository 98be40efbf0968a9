// The zoom of the lightbox's image, and the offset to which it has been dragged.
import { useEffect, useMemo, useRef, useState, type PointerEvent } from 'react';

export const MIN_SCALE = 1;
const MAX_SCALE = 6;
export const WHEEL_ZOOM_FACTOR = 1.15;
export const BUTTON_ZOOM_FACTOR = 1.35;

interface Point {
  x: number;
  y: number;
}

interface View {
  scale: number;
  /** In screen pixels. */
  pan: Point;
  /** Half of the image's size without zoom. */
  reach: Point;
  /** The last position of the pointer during a drag. */
  pointer?: Point;
}

const AT_REST: View = { scale: MIN_SCALE, pan: { x: 0, y: 0 }, reach: { x: 0, y: 0 } };

const clamp = (value: number, min: number, max: number) => Math.min(Math.max(value, min), max);

/** Limits the offset so that the enlarged image always covers the area that it fills without zoom. */
function pannedTo(view: View, x: number, y: number): View {
  const within = (offset: number, reach: number) => clamp(offset, -reach * (view.scale - 1), reach * (view.scale - 1));
  return { ...view, pan: { x: within(x, view.reach.x), y: within(y, view.reach.y) } };
}

/** Keeps the middle of the view in place. */
function zoomed(view: View, factor: number): View {
  const scale = Math.min(view.scale * factor, MAX_SCALE);
  // Zooming in and out by the same number of steps may miss 1 by a rounding error.
  if (scale < MIN_SCALE + 0.005) return AT_REST;
  const growth = scale / view.scale;
  return pannedTo({ ...view, scale }, view.pan.x * growth, view.pan.y * growth);
}

const reachOf = (picture: HTMLElement): Point => ({ x: picture.offsetWidth / 2, y: picture.offsetHeight / 2 });

function dragged(view: View, pointer: Point): View {
  if (!view.pointer) return view;
  return pannedTo(
    { ...view, pointer },
    view.pan.x + pointer.x - view.pointer.x,
    view.pan.y + pointer.y - view.pointer.y,
  );
}

export function useLightboxViewport() {
  const [{ scale, pan, pointer }, setView] = useState(AT_REST);
  const lastDragged = useRef<HTMLElement>(null);
  // The image shrinks with the window, and could end up out of view if it kept its offset.
  useEffect(() => {
    const refit = () => {
      if (!lastDragged.current) return;
      const reach = reachOf(lastDragged.current);
      setView((view) => pannedTo({ ...view, reach }, view.pan.x, view.pan.y));
    };
    window.addEventListener('resize', refit);
    return () => window.removeEventListener('resize', refit);
  }, []);
  const operations = useMemo(
    () => ({
      onZoom: (factor: number) => setView((view) => zoomed(view, factor)),
      onResetZoom: () => setView(AT_REST),
      onDragStart({ currentTarget: picture, pointerId, clientX: x, clientY: y }: PointerEvent<HTMLElement>) {
        picture.setPointerCapture(pointerId);
        lastDragged.current = picture;
        const reach = reachOf(picture);
        setView((view) => ({ ...view, reach, pointer: { x, y } }));
      },
      onDragMove: ({ clientX: x, clientY: y }: PointerEvent) => setView((view) => dragged(view, { x, y })),
      onDragEnd: () => setView((view) => ({ ...view, pointer: undefined })),
    }),
    [],
  );
  return { scale, pan, dragging: pointer !== undefined, ...operations };
}

export type LightboxViewport = ReturnType<typeof useLightboxViewport>;
