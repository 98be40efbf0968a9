// A question with two answers. The caller owns `open`: the dialog never closes itself.
import { TriangleAlert } from 'lucide-react';
import { useRef, type ReactNode, type Ref } from 'react';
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
  /** A question that says everything in its title has none. */
  description?: ReactNode;
  alert?: string;
  confirmLabel: string;
  cancelLabel?: string;
  confirmVariant?: ButtonVariant;
  onConfirm: () => void;
  /** Also for Escape, a press outside and the close control. */
  onCancel: () => void;
}

interface ConfirmContentProps extends QuestionProps {
  /** What else the user can decide. */
  children?: ReactNode;
  confirmRef?: Ref<HTMLButtonElement>;
  canConfirm?: boolean;
  /** An answer is being carried out: there is no other meanwhile. */
  isBusy?: boolean;
  /** In place of `confirmLabel` meanwhile. */
  busyLabel?: string;
  canClose?: boolean;
}

/** The question alone, for a dialog that keeps something of its own while it asks. */
export const ConfirmContent = ({
  title,
  description,
  children,
  alert,
  confirmLabel,
  cancelLabel = 'Cancel',
  confirmVariant = 'default',
  confirmRef,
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
      <Button ref={confirmRef} variant={confirmVariant} busy={isBusy} disabled={!canConfirm} onClick={onConfirm}>
        {isBusy && busyLabel && <Spinner size="sm" />}
        {(isBusy && busyLabel) || confirmLabel}
      </Button>
    </DialogFooter>
    {canClose && <DialogCloseButton onClose={onCancel} />}
  </>
);

export function ConfirmDialog({ open, onConfirm, onCancel, ...question }: QuestionProps & { open: boolean }) {
  const confirmButton = useRef<HTMLButtonElement>(null);
  // The buttons stay while the dialog fades out; a second click there is no second answer.
  const answer = (act: () => void) => () => open && act();
  return (
    <Dialog open={open} onOpenChange={answer(onCancel)}>
      <DialogContent
        className="max-w-104"
        {...(!question.description && { 'aria-describedby': undefined })}
        onOpenAutoFocus={(event) => {
          event.preventDefault();
          confirmButton.current?.focus();
        }}
      >
        <ConfirmContent
          {...question}
          confirmRef={confirmButton}
          onConfirm={answer(onConfirm)}
          onCancel={answer(onCancel)}
        />
      </DialogContent>
    </Dialog>
  );
}
