// Keeps the embedded view of a browser tab in its place in the panel. The view is above the page, so it is only shown
// if nothing on the page covers it or cuts off a part of its place.
import { useEffect, useSyncExternalStore } from 'react';
import { ipc } from '@/ui/foundation/ipc';
import { getSnapshot, subscribe } from '@/ui/foundation/kit/overlayGuard';

/** Keeps the view over the placeholder until the returned function is called. The view then stays where it is. */
function follow(placeholder: HTMLElement): () => void {
  let isWhole = false;
  let sent: string | undefined;
  const place = () => {
    if (!isWhole) return;
    const { x, y, width, height } = placeholder.getBoundingClientRect();
    // The view is clipped to the window, which can grow although the placeholder keeps its size.
    const current = [x, y, width, height, innerWidth, innerHeight].join();
    if (sent === current) return;
    if (!sent) void ipc.browserShow();
    void ipc.browserSetBounds({ x, y, width, height });
    sent = current;
  };

  const followed = new AbortController();
  const sizes = new ResizeObserver(place);
  for (let box: HTMLElement | null = placeholder; box && box !== document.body; box = box.parentElement) {
    sizes.observe(box);
    box.addEventListener('scroll', place, { signal: followed.signal });
  }
  const visibility = new IntersectionObserver(
    (entries) => {
      isWhole = entries.at(-1)!.intersectionRatio === 1;
      if (!isWhole && sent) {
        sent = undefined;
        void ipc.browserHide();
      }
      place();
    },
    // At a high zoom, the window is lower than the application's screen. What its edge cuts off counts as visible.
    { threshold: [0, 0.5, 1], root: document.getElementById('root'), rootMargin: '200%' },
  );
  visibility.observe(placeholder);
  return () => {
    followed.abort();
    sizes.disconnect();
    visibility.disconnect();
  };
}

/** Positions the current view, which `useBrowserView` selects. Without a placeholder the view is hidden. */
export function useBrowserBounds(placeholder: HTMLElement | null): void {
  const isCovered = useSyncExternalStore(subscribe, getSnapshot);
  useEffect(() => {
    if (placeholder && !isCovered) return follow(placeholder);
    void ipc.browserHide();
  }, [placeholder, isCovered]);
  useEffect(() => () => void ipc.browserHide(), []);
}
