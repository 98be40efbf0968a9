// The import as a dialog in the settings. It searches again each time it opens.
import { type FocusEvent, useRef } from 'react';
import {
  Dialog,
  DialogCloseButton,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '@/ui/foundation/kit/Dialog';
import { ImportStep } from './ImportStep';

interface ImportDialogProps {
  title: string;
  description: string;
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

export function ImportDialog({ title, description, open, onOpenChange }: ImportDialogProps) {
  const step = useRef<HTMLDivElement>(null);

  /**
   * When a button disappears with its screen, the dialog itself receives the focus, which is not visible. This moves
   * the focus on to the next screen.
   */
  function enterNextScreen({ target, currentTarget }: FocusEvent): void {
    if (target !== currentTarget || !target.matches(':focus-visible')) return;
    step.current?.querySelector<HTMLElement>(':enabled')?.focus();
  }

  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      {/* The next screen may be smaller. A click that was meant for a button would then land outside the dialog and
          close it. */}
      <DialogContent
        preventCloseOnBackdropClick
        onFocus={enterNextScreen}
        className="max-h-[calc(100%-3rem)] max-w-140"
      >
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{description}</DialogDescription>
          <DialogCloseButton onClose={() => onOpenChange(false)} />
        </DialogHeader>
        <div ref={step}>
          <ImportStep emptyDiscoveryBehavior="message" onComplete={() => onOpenChange(false)} />
        </div>
      </DialogContent>
    </Dialog>
  );
}
