// The modal dialog and its parts.
import { X } from 'lucide-react';
import { Dialog as Primitive } from 'radix-ui';
import { useRef, type ComponentProps } from 'react';
import { cn } from './cn';
import { BrowserOverlayGuard } from './overlayGuard';
import { focusConversation, openDialogs, useReturnFocus } from './returnFocus';

export const Dialog = (props: ComponentProps<typeof Primitive.Root>) => (
  <Primitive.Root data-slot="dialog" {...props} />
);

export const DialogPortal = Primitive.Portal;

/**
 * Replaces the library's own overlay, which restyles the whole page to prevent the body from scrolling. Our body never
 * scrolls.
 */
export const DialogOverlay = ({ className, ...props }: ComponentProps<'div'>) => (
  <div
    data-slot="dialog-overlay"
    className={cn(
      'app-no-drag pointer-events-auto fixed inset-0 z-50 bg-overlay',
      // The panel may be removed before the overlay has faded out.
      'animate-fade-out has-[+[data-state=open]]:animate-fade-in',
      className,
    )}
    // Pressing the backdrop must not take the focus from a field in the dialog.
    onMouseDown={(event) => event.preventDefault()}
    {...props}
  />
);

interface DialogContentProps extends ComponentProps<typeof Primitive.Content> {
  testId?: string;
  /** A press outside the panel doesn't close the dialog; Escape still does. */
  preventCloseOnBackdropClick?: boolean;
  overlayClassName?: string;
}

/** Toasts are shown above a dialog, so pressing one doesn't count as a press outside. */
const isOnToast = (target: EventTarget | null) =>
  target instanceof Element && target.closest('[data-sonner-toaster]') !== null;

/** If nothing has the focus after a dialog has closed, focuses the dialog beneath or, without one, the conversation. */
function restoreLostFocus(): void {
  if (document.activeElement !== document.body) return;
  const beneath = openDialogs().at(-1);
  if (beneath) beneath.focus({ preventScroll: true });
  else focusConversation();
}

/** If the first press of a double click opened the dialog, the second press follows within this time. */
const DOUBLE_CLICK_MS = 500;

export function DialogContent({
  className,
  children,
  testId,
  preventCloseOnBackdropClick = false,
  overlayClassName,
  onPointerDownOutside,
  onOpenAutoFocus,
  onCloseAutoFocus,
  ...props
}: DialogContentProps) {
  const openedFrom = useRef<Element>(null);
  const listAround = useRef<Element>(null);
  const openedAt = useRef(0);
  const { remember, returnFocus } = useReturnFocus();
  return (
    <DialogPortal>
      <DialogOverlay className={overlayClassName} />
      <Primitive.Content
        data-slot="dialog-content"
        data-testid={testId}
        aria-modal
        // For menus and dialogs above this one. See index.html.
        data-radix-aria-hidden-exclude
        className={cn(
          // Centred with margins, because a translated panel may be positioned at half pixels, which blurs its text.
          'app-no-drag fixed inset-0 z-50 m-auto flex h-fit max-h-[calc(100%-64px)] w-[calc(100%-32px)] max-w-120 flex-col gap-4',
          // The header and the footer must not cover the focused field, nor the line that the user is typing.
          'scroll-py-20 overflow-y-auto rounded-xl border bg-raised p-5 shadow-xl outline-none',
          'data-[state=closed]:animate-pop-out data-[state=open]:animate-pop-in',
          className,
        )}
        onPointerDownOutside={(event) => {
          const isDoubleClick = Date.now() - openedAt.current < DOUBLE_CLICK_MS;
          if (preventCloseOnBackdropClick || isDoubleClick || isOnToast(event.detail.originalEvent.target)) {
            event.preventDefault();
          }
          onPointerDownOutside?.(event);
        }}
        // The primitive returns the focus only to its own trigger, but most dialogs are opened by the screen's state.
        onOpenAutoFocus={(event) => {
          openedFrom.current = document.activeElement;
          listAround.current = document.activeElement?.closest('nav') ?? null;
          openedAt.current = Date.now();
          onOpenAutoFocus?.(event);
        }}
        onCloseAutoFocus={(event) => {
          onCloseAutoFocus?.(event);
          if (!event.defaultPrevented) returnFocus(event);
          const opener = openedFrom.current;
          // If the opener was deleted with its row, the focus moves to the first button of the list.
          const target = opener?.isConnected ? opener : listAround.current?.querySelector('button');
          if (!event.defaultPrevented && target instanceof HTMLElement) target.focus({ preventScroll: true });
          // The dialog beneath only traps the focus again after this event.
          queueMicrotask(restoreLostFocus);
        }}
        {...props}
      >
        <BrowserOverlayGuard onOpen={remember} />
        {children}
      </Primitive.Content>
    </DialogPortal>
  );
}

interface DialogCloseButtonProps extends Omit<ComponentProps<'button'>, 'onClick'> {
  onClose?: () => void;
  testId?: string;
}

/** In the panel's upper right corner. Inside the header, it stays there while long text scrolls. */
export const DialogCloseButton = ({ onClose, testId, className, ...props }: DialogCloseButtonProps) => (
  <button
    type="button"
    aria-label="Close"
    data-testid={testId}
    onClick={() => onClose?.()}
    className={cn(
      'absolute top-4 right-4 z-2 grid size-7 place-items-center rounded-md text-muted-foreground',
      'transition-colors hover:bg-hover hover:text-foreground',
      'in-data-[slot=dialog-header]:-right-1',
      className,
    )}
    {...props}
  >
    <X />
  </button>
);

// Header and footer stay visible while text that is too long for the window scrolls between them. They leave room for
// the outline of a field next to them. The shadow covers the outline of a field that is behind them.
const STICKY = 'sticky z-1 flex shrink-0 bg-raised shadow-[4px_0_var(--raised),-4px_0_var(--raised)]';

export const DialogHeader = ({ className, ...props }: ComponentProps<'div'>) => (
  <div
    data-slot="dialog-header"
    className={cn(STICKY, '-top-5 -mt-5 -mb-3 flex-col gap-1 pt-5 pb-3', className)}
    {...props}
  />
);

export const DialogFooter = ({ className, ...props }: ComponentProps<'div'>) => (
  <div
    data-slot="dialog-footer"
    className={cn(
      STICKY,
      '-bottom-5 -mt-3 -mb-5 flex-col-reverse gap-2 pt-3 pb-5 sm:flex-row sm:justify-end',
      className,
    )}
    {...props}
  />
);

/** Inside the header, leaves room for the close button. */
export const DialogTitle = ({ className, ...props }: ComponentProps<typeof Primitive.Title>) => (
  <Primitive.Title
    data-slot="dialog-title"
    className={cn('text-lg font-semibold in-data-[slot=dialog-header]:pr-8', className)}
    {...props}
  />
);

export const DialogDescription = ({ className, ...props }: ComponentProps<typeof Primitive.Description>) => (
  <Primitive.Description
    data-slot="dialog-description"
    className={cn('text-sm text-muted-foreground', className)}
    {...props}
  />
);
