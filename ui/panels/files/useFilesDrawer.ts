// Whether a session's files are visible, and where: in a drawer over the panes, or pinned in a dock beside them.
import { useLayoutEffect, useState } from 'react';
import { useWorkPanelStore } from '@/ui/foundation/panel/workPanelStores';

/** The initial width of the dock, so that pinning the drawer moves nothing in it. */
export const DRAWER_WIDTH = 288;

export const DOCK_MIN_WIDTH = 200;
/** A file isn't readable in narrower panes, so a pinned drawer floats if less space would be left. */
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

  // Records how the drawer got into its current state, because it only slides if the user has opened or closed it. This
  // has to be known in the same render that moves the drawer.
  const [last, setLast] = useState({ sessionId, isOpen, isPinned, hasSlid: false, wasFlipped: false });
  if (last.sessionId !== sessionId || last.isOpen !== isOpen || last.isPinned !== isPinned) {
    const isSameSession = last.sessionId === sessionId;
    const wasFlipped = isSameSession && isOpen && last.isOpen && last.isPinned !== isPinned;
    setLast({ sessionId, isOpen, isPinned, wasFlipped, hasSlid: isSameSession && !wasFlipped });
  }
  return last;
}
