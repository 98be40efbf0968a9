// The import as a dialog over the settings. Every opening looks anew.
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

export const ImportDialog = ({ title, description, open, onOpenChange }: ImportDialogProps) => (
  <Dialog open={open} onOpenChange={onOpenChange}>
    {/* It grows and shrinks with its screens: what was a press on a button may be one beside the dialog. */}
    <DialogContent preventCloseOnBackdropClick className="max-h-[calc(100%-3rem)] max-w-140">
      <DialogHeader>
        <DialogTitle>{title}</DialogTitle>
        <DialogDescription>{description}</DialogDescription>
        <DialogCloseButton onClose={() => onOpenChange(false)} />
      </DialogHeader>
      <ImportStep emptyDiscoveryBehavior="message" onComplete={() => onOpenChange(false)} />
    </DialogContent>
  </Dialog>
);
