// Whether the files of a session show, and where: in a drawer over the panes, or pinned in a dock beside them.
import { useLayoutEffect, useState } from 'react';
import { useWorkPanelStore } from '@/ui/foundation/panel/workPanelStores';

/** As wide as the dock is at first, so that pinning the drawer moves nothing in it. */
export const DRAWER_WIDTH = 288;

export const DOCK_MIN_WIDTH = 200;
/** Beside less than this, a file could not be read: then a pinned drawer floats too. */
export const PANES_MIN_WIDTH = 240;

/** Whether the panes and the dock fit beside each other in the work panel's body. */
export function useDockFits(body: HTMLElement | null): boolean {
  const [fits, setFits] = useState(true);
  useLayoutEffect(() => {
    if (!body) return;
    const measure = () => setFits(body.clientWidth === 0 || body.clientWidth >= DOCK_MIN_WIDTH + PANES_MIN_WIDTH);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(body);
    return () => observer.disconnect();
  }, [body]);
  return fits;
}

export function useFilesDrawer(sessionId: string, dockFits: boolean) {
  const isOpen = useWorkPanelStore((state) => state.filesDrawerOpen[sessionId] ?? false);
  const isPinned = useWorkPanelStore((state) => state.filesSidebarPinned[sessionId] ?? false) && dockFits;

  // How the drawer came to be where it is: only what the user opens or closes slides. Whoever shows the drawer has to
  // know it in the very render that moves it.
  const [last, setLast] = useState({ sessionId, isOpen, isPinned, hasSlid: false, wasFlipped: false });
  if (last.sessionId !== sessionId || last.isOpen !== isOpen || last.isPinned !== isPinned) {
    const isSameSession = last.sessionId === sessionId;
    const wasFlipped = isSameSession && isOpen && last.isOpen && last.isPinned !== isPinned;
    setLast({ sessionId, isOpen, isPinned, wasFlipped, hasSlid: isSameSession && !wasFlipped });
  }
  return last;
}
