// A question with two answers. The caller controls `open`: the dialog never closes itself. “Cancel” has the focus, because
// the user may still be typing, and a space would press the button.
import { TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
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
import { Spinner } from './Spinner';

interface QuestionProps {
  title: ReactNode;
  /** Omitted if the title says everything. */
  description?: ReactNode;
  alert?: string;
  confirmLabel: string;
  cancelLabel?: string;
  confirmVariant?: ButtonVariant;
  onConfirm: () => void;
  /** Also called for Escape, a press outside the dialog and the close button. */
  onCancel: () => void;
}

interface ConfirmContentProps extends QuestionProps {
  /** Further choices for the user. */
  children?: ReactNode;
  canConfirm?: boolean;
  /** An answer is being carried out, so no other can be given. */
  isBusy?: boolean;
  /** Replaces `confirmLabel` while `isBusy` is set. */
  busyLabel?: string;
  canClose?: boolean;
}

/** Only the content, for a dialog that has to keep its own state while it asks the question. */
export const ConfirmContent = ({
  title,
  description,
  children,
  alert,
  confirmLabel,
  cancelLabel = 'Cancel',
  confirmVariant = 'default',
  canConfirm = true,
  isBusy = false,
  busyLabel,
  canClose = true,
  onConfirm,
  onCancel,
}: ConfirmContentProps) => (
  <>
    <DialogHeader>
      <DialogTitle className="wrap-anywhere">{title}</DialogTitle>
      {description && <DialogDescription className="wrap-anywhere">{description}</DialogDescription>}
    </DialogHeader>
    {children}
    {alert && (
      <Alert variant="warning">
        <TriangleAlert aria-hidden />
        <AlertDescription>{alert}</AlertDescription>
      </Alert>
    )}
    <DialogFooter>
      <Button variant="outline" disabled={isBusy} onClick={onCancel}>
        {cancelLabel}
      </Button>
      <Button variant={confirmVariant} busy={isBusy} disabled={!canConfirm} onClick={onConfirm}>
        {isBusy && busyLabel && <Spinner size="sm" />}
        {(isBusy && busyLabel) || confirmLabel}
      </Button>
    </DialogFooter>
    {canClose && <DialogCloseButton onClose={onCancel} />}
  </>
);

interface ConfirmDialogProps extends QuestionProps {
  open: boolean;
  onCloseAutoFocus?: (event: Event) => void;
}

export function ConfirmDialog({ open, onConfirm, onCancel, onCloseAutoFocus, ...question }: ConfirmDialogProps) {
  // The buttons stay on screen while the dialog fades out, but a second click must not count.
  const answer = (act: () => void) => () => open && act();
  return (
    <Dialog open={open} onOpenChange={answer(onCancel)}>
      <DialogContent
        className="max-w-104"
        {...(!question.description && { 'aria-describedby': undefined })}
        onCloseAutoFocus={onCloseAutoFocus}
      >
        <ConfirmContent {...question} onConfirm={answer(onConfirm)} onCancel={answer(onCancel)} />
      </DialogContent>
    </Dialog>
  );
}
