// Counts the open menus, dialogs and drawers. Embedded views are drawn above the page, so they are hidden while any of
// these is open.
import { useEffectEvent, useLayoutEffect } from 'react';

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

/** Counts one overlay until the returned handle is closed. Closing it again does nothing. */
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

/**
 * Render this in every surface that may cover the work panel, as its first child. It counts the surface as an overlay
 * while it is mounted. `onOpen` is called before anything in the surface takes the focus.
 */
export function BrowserOverlayGuard({ onOpen }: { onOpen?(): void }): null {
  const open = useEffectEvent(() => onOpen?.());
  useLayoutEffect(() => {
    open();
    const overlay = trackOverlay();
    return () => overlay.close();
  }, []);
  return null;
}
