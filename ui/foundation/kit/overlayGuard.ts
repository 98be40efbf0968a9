// How many menus, dialogs and drawers are open. Embedded browser views lie above the page, so they hide while any is.
import { useLayoutEffect } from 'react';

let count = 0;
const listeners = new Set<() => void>();
const notify = () => listeners.forEach((listener) => listener());

export function incOverlay(): void {
  count += 1;
  notify();
}

export function decOverlay(): void {
  if (count === 0) return;
  count -= 1;
  notify();
}

/** Counts one overlay until the returned handle is closed; closing it again does nothing. */
export function trackOverlay(): { close(): void } {
  let open = true;
  incOverlay();
  return {
    close() {
      if (!open) return;
      open = false;
      decOverlay();
    },
  };
}

export function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

/** Whether any overlay is open. */
export const getSnapshot = (): boolean => count > 0;

/** Put inside every surface that may cover the work panel: counts it while it is mounted. */
export function BrowserOverlayGuard(): null {
  useLayoutEffect(() => {
    const overlay = trackOverlay();
    return () => overlay.close();
  }, []);
  return null;
}
