// The button that shows a session's files, and the drawer in which they slide over the panes.
import { FolderTree } from 'lucide-react';
import { Dialog } from 'radix-ui';
import { useEffect, useRef } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { BrowserOverlayGuard } from '@/ui/foundation/kit/overlayGuard';
import { useReturnFocus } from '@/ui/foundation/kit/returnFocus';
import { useWorkPanelStore } from '@/ui/foundation/panel/workPanelStores';
import { DRAWER_WIDTH, useFilesDrawer } from './useFilesDrawer';
import { FilesDrawerBody, type FilesDrawerBodyProps } from './FilesDrawerBody';

interface FilesOverlayProps extends FilesDrawerBodyProps {
  /** The element in which the drawer is placed. */
  container: HTMLElement | null;
}

export function FilesOverlay({ session, sessionId, container, dockFits }: FilesOverlayProps) {
  const { isOpen, isPinned, hasSlid } = useFilesDrawer(sessionId, dockFits);
  const toggleFilesDrawer = useWorkPanelStore((state) => state.toggleFilesDrawer);
  const setFilesDrawerOpen = useWorkPanelStore((state) => state.setFilesDrawerOpen);
  const buttonRef = useRef<HTMLButtonElement>(null);
  const drawerRef = useRef<HTMLDivElement>(null);
  const { remember, returnFocus } = useReturnFocus();

  const floats = isOpen && !isPinned;
  useEffect(() => {
    if (!floats) return;
    // Uses the capture phase, because the code editor doesn't pass such events on.
    const onPress = ({ target }: PointerEvent) => {
      const isInside = [buttonRef, drawerRef].some(({ current }) => current?.contains(target as Node));
      if (!isInside) setFilesDrawerOpen(sessionId, false);
    };
    document.addEventListener('pointerdown', onPress, true);
    return () => document.removeEventListener('pointerdown', onPress, true);
  }, [floats, sessionId, setFilesDrawerOpen]);

  return (
    <>
      <IconButton
        ref={buttonRef}
        label="Files"
        icon={<FolderTree />}
        withTooltip={false}
        aria-expanded={isOpen}
        data-state={isOpen ? 'open' : 'closed'}
        onClick={() => toggleFilesDrawer(sessionId)}
        className="size-7 p-0"
      />
      {!isPinned && container && (
        <Dialog.Root modal={false} open={isOpen} onOpenChange={(open) => setFilesDrawerOpen(sessionId, open)}>
          <Dialog.Portal container={container}>
            <Dialog.Content
              ref={drawerRef}
              aria-describedby={undefined}
              onInteractOutside={(event) => event.preventDefault()}
              onCloseAutoFocus={(event) => {
                returnFocus(event);
                event.preventDefault();
                if (document.activeElement === document.body) buttonRef.current?.focus({ preventScroll: true });
              }}
              style={{ width: DRAWER_WIDTH }}
              className={cn(
                'absolute inset-y-0 right-0 z-10 flex max-w-full flex-col border-l bg-background shadow-lg outline-none',
                'data-[state=closed]:animate-drawer-out',
                hasSlid && 'data-[state=open]:animate-drawer-in',
              )}
            >
              <BrowserOverlayGuard onOpen={remember} />
              <Dialog.Title className="sr-only">Files</Dialog.Title>
              <FilesDrawerBody session={session} sessionId={sessionId} dockFits={dockFits} />
            </Dialog.Content>
          </Dialog.Portal>
        </Dialog.Root>
      )}
    </>
  );
}
