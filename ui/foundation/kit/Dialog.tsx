// The modal dialog and its parts.
import { X } from 'lucide-react';
import { Dialog as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cn } from './cn';
import { BrowserOverlayGuard } from './overlayGuard';

export const Dialog = (props: ComponentProps<typeof Primitive.Root>) => <Primitive.Root data-slot="dialog" {...props} />;

export const DialogPortal = (props: ComponentProps<typeof Primitive.Portal>) => (
  <Primitive.Portal data-slot="dialog-portal" {...props} />
);

export const DialogOverlay = ({ className, ...props }: ComponentProps<typeof Primitive.Overlay>) => (
  <Primitive.Overlay
    data-slot="dialog-overlay"
    className={cn(
      'app-no-drag fixed inset-0 z-50 bg-overlay data-[state=closed]:animate-fade-out data-[state=open]:animate-fade-in',
      className,
    )}
    {...props}
  />
);

interface DialogContentProps extends ComponentProps<typeof Primitive.Content> {
  testId?: string;
  /** A press outside the panel leaves the dialog open; Escape still closes it. */
  preventCloseOnBackdropClick?: boolean;
}

/** Notices lie above a dialog: answering one is no press outside it. */
const isOnToast = (target: EventTarget | null) => target instanceof Element && target.closest('[data-sonner-toaster]') !== null;

export function DialogContent({
  className,
  children,
  testId,
  preventCloseOnBackdropClick = false,
  onPointerDownOutside,
  ...props
}: DialogContentProps) {
  return (
    <DialogPortal>
      <DialogOverlay />
      <Primitive.Content
        data-slot="dialog-content"
        data-testid={testId}
        className={cn(
          // Centred by margins: a translated panel may stand on half pixels and blur its text.
          'app-no-drag fixed inset-0 z-50 m-auto flex h-fit max-h-[calc(100%-64px)] w-[calc(100%-32px)] max-w-120 flex-col gap-4',
          'overflow-y-auto rounded-xl border bg-raised p-5 shadow-xl outline-none',
          'data-[state=closed]:animate-pop-out data-[state=open]:animate-pop-in',
          className,
        )}
        onPointerDownOutside={(event) => {
          if (preventCloseOnBackdropClick || isOnToast(event.detail.originalEvent.target)) event.preventDefault();
          onPointerDownOutside?.(event);
        }}
        {...props}
      >
        <BrowserOverlayGuard />
        {children}
      </Primitive.Content>
    </DialogPortal>
  );
}

interface DialogCloseButtonProps extends Omit<ComponentProps<'button'>, 'onClick'> {
  onClose?: () => void;
  testId?: string;
}

/** Sits in the panel's upper right corner. */
export const DialogCloseButton = ({ onClose, testId, className, ...props }: DialogCloseButtonProps) => (
  <button
    type="button"
    aria-label="Close"
    data-testid={testId}
    onClick={() => onClose?.()}
    className={cn(
      'absolute top-4 right-4 grid size-7 place-items-center rounded-md text-muted-foreground transition-colors hover:bg-hover hover:text-foreground',
      className,
    )}
    {...props}
  >
    <X />
  </button>
);

export const DialogHeader = ({ className, ...props }: ComponentProps<'div'>) => (
  <div data-slot="dialog-header" className={cn('flex flex-col gap-1 pr-8', className)} {...props} />
);

export const DialogFooter = ({ className, ...props }: ComponentProps<'div'>) => (
  <div
    data-slot="dialog-footer"
    className={cn('flex flex-col-reverse gap-2 sm:flex-row sm:justify-end', className)}
    {...props}
  />
);

export const DialogTitle = ({ className, ...props }: ComponentProps<typeof Primitive.Title>) => (
  <Primitive.Title data-slot="dialog-title" className={cn('text-lg font-semibold', className)} {...props} />
);

export const DialogDescription = ({ className, ...props }: ComponentProps<typeof Primitive.Description>) => (
  <Primitive.Description data-slot="dialog-description" className={cn('text-sm text-muted-foreground', className)} {...props} />
);
