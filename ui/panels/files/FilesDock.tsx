// The panes of the work panel and, if the user has pinned the drawer, the session's files docked beside them.
import { useLayoutEffect, useRef, type ReactNode } from 'react';
import { ResizableSplit } from '@/ui/foundation/kit/ResizableSplit';
import { prefersReducedMotion } from '@/ui/foundation/kit/reducedMotion';
import { DOCK_MIN_WIDTH, DRAWER_WIDTH, PANES_MIN_WIDTH, useFilesDrawer } from './useFilesDrawer';
import { FilesDrawerBody, type FilesDrawerBodyProps } from './FilesDrawerBody';

interface FilesDockProps extends FilesDrawerBodyProps {
  /** Whether the session has files on this machine. */
  filesAvailable: boolean;
  storageKeyPrefix: string;
  children: ReactNode;
}

const FilesSidebarSlot = (props: FilesDrawerBodyProps) => (
  <div className="flex h-full flex-col">
    <FilesDrawerBody {...props} />
  </div>
);

/**
 * When the user pins the drawer, it already covers the space for the dock. The panes first keep their width and are
 * then narrowed with an animation.
 */
function narrowPanes(panes: HTMLElement): () => void {
  const width = panes
    .closest('[data-slot="resizable-split"]')
    ?.querySelector<HTMLElement>('[data-resizable-pane]')?.offsetWidth;
  if (!width) return () => {};
  panes.style.transition = 'none';
  panes.style.marginRight = `-${width}px`;
  let frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(() => {
      panes.style.transition = 'margin-right 200ms ease-out';
      panes.style.marginRight = '0';
    });
  });
  return () => {
    cancelAnimationFrame(frame);
    panes.removeAttribute('style');
  };
}

export function FilesDock({
  session,
  filesAvailable,
  dockFits,
  sessionId,
  storageKeyPrefix,
  children,
}: FilesDockProps) {
  const { isOpen, isPinned, hasSlid, wasFlipped } = useFilesDrawer(sessionId, dockFits);
  const isDocked = filesAvailable && isOpen && isPinned;
  const panesRef = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (isDocked && wasFlipped && !prefersReducedMotion()) return narrowPanes(panesRef.current!);
  }, [isDocked, wasFlipped]);

  return (
    <ResizableSplit
      side="right"
      primary={isDocked && <FilesSidebarSlot session={session} sessionId={sessionId} dockFits />}
      secondary={
        <div ref={panesRef} className="relative h-full">
          {children}
        </div>
      }
      primaryName="files"
      storageKey={`${storageKeyPrefix}.filesSidebarWidth:${sessionId}`}
      defaultWidth={DRAWER_WIDTH}
      primaryMinWidth={DOCK_MIN_WIDTH}
      primaryMaxWidth={480}
      secondaryMinWidth={PANES_MIN_WIDTH}
      collapsed={!isDocked}
      hideDividerWhenCollapsed
      uncollapseWidth={wasFlipped ? DRAWER_WIDTH : undefined}
      paneTransition={hasSlid}
      primaryClassName="bg-background"
    />
  );
}
