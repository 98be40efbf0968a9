// The import as a dialog over the settings. Every opening looks anew.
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

  /** The pressed button goes with its screen, and the dialog, which shows no focus, would keep it. */
  function enterNextScreen({ target, currentTarget }: FocusEvent): void {
    if (target !== currentTarget || !target.matches(':focus-visible')) return;
    step.current?.querySelector<HTMLElement>(':enabled')?.focus();
  }

  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      {/* It grows and shrinks with its screens: what was a press on a button may be one beside the dialog. */}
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
