// A question with two answers. The caller owns `open`: the dialog never closes itself.
import { TriangleAlert } from 'lucide-react';
import { useRef } from 'react';
import { Alert, AlertDescription } from './Alert';
import { Button, type ButtonVariant } from './Button';
import {
  Dialog,
  DialogCloseButton,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from './Dialog';

interface ConfirmDialogProps {
  open: boolean;
  title: string;
  /** A question that says everything in its title has none. */
  description?: string;
  alert?: string;
  confirmLabel: string;
  cancelLabel?: string;
  confirmVariant?: ButtonVariant;
  onConfirm: () => void;
  /** Also for Escape, a press outside and the close control. */
  onCancel: () => void;
}

export function ConfirmDialog({
  open,
  title,
  description,
  alert,
  confirmLabel,
  cancelLabel = 'Cancel',
  confirmVariant = 'default',
  onConfirm,
  onCancel,
}: ConfirmDialogProps) {
  const confirmButton = useRef<HTMLButtonElement>(null);
  // The buttons stay while the dialog fades out; a second click there is no second answer.
  const answer = (act: () => void) => () => open && act();
  return (
    <Dialog open={open} onOpenChange={answer(onCancel)}>
      <DialogContent
        className="max-w-104"
        {...(!description && { 'aria-describedby': undefined })}
        onOpenAutoFocus={(event) => {
          event.preventDefault();
          confirmButton.current?.focus();
        }}
      >
        <DialogHeader>
          <DialogTitle className="wrap-anywhere">{title}</DialogTitle>
          {description && <DialogDescription className="wrap-anywhere">{description}</DialogDescription>}
        </DialogHeader>
        {alert && (
          <Alert variant="warning">
            <TriangleAlert aria-hidden />
            <AlertDescription>{alert}</AlertDescription>
          </Alert>
        )}
        <DialogFooter>
          <Button variant="outline" onClick={answer(onCancel)}>
            {cancelLabel}
          </Button>
          <Button ref={confirmButton} variant={confirmVariant} onClick={answer(onConfirm)}>
            {confirmLabel}
          </Button>
        </DialogFooter>
        <DialogCloseButton onClose={answer(onCancel)} />
      </DialogContent>
    </Dialog>
  );
}
