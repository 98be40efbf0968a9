// Whether the files of a session show, and where: in a drawer over the panes, or pinned in a dock beside them.
import { useState } from 'react';
import { useWorkPanelStore } from '@/ui/foundation/panel/workPanelStores';

/** As wide as the dock is at first, so that pinning the drawer moves nothing in it. */
export const DRAWER_WIDTH = 288;

export function useFilesDrawer(sessionId: string) {
  const isOpen = useWorkPanelStore((state) => state.filesDrawerOpen[sessionId] ?? false);
  const isPinned = useWorkPanelStore((state) => state.filesSidebarPinned[sessionId] ?? false);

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
