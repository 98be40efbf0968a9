// Asks why a reply was good or bad. The dialog is open while it is mounted, and keeps the user's input until the rating
// is saved or the user cancels.
import { useEffect, useRef, useState } from 'react';
import { beginningOf } from '@/shared/utils/truncate';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import {
  Dialog,
  DialogCloseButton,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '@/ui/foundation/kit/Dialog';
import { FIELD } from '@/ui/foundation/kit/menuClasses';
import { SelectMenu } from '@/ui/foundation/kit/SelectMenu';
import type { Sentiment } from '@/ui/foundation/session/types';
import {
  buildReasonOptions,
  FEEDBACK_THUMBS,
  REASON_MAX_LENGTH,
  resolveFeedbackReason,
  SOMETHING_ELSE,
} from './reasons';

interface RateResponseDialogProps {
  sentiment: Sentiment;
  isAutoModel: boolean;
  /** Resolves when the rating has been saved or has failed. The caller tells the user which. */
  onSubmit(reason: string | undefined): Promise<void>;
  onCancel(): void;
}

export function RateResponseDialog({ sentiment, isAutoModel, onSubmit, onCancel }: RateResponseDialogProps) {
  const [selection, setSelection] = useState<string>();
  const [details, setDetails] = useState('');
  const [isSubmitting, setSubmitting] = useState(false);
  const { verdict, Icon } = FEEDBACK_THUMBS[sentiment];
  const field = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    // When the field appears, the menu still has the focus.
    const menuClosed = setTimeout(() => field.current?.focus());
    return () => clearTimeout(menuClosed);
  }, [selection]);

  async function submit(): Promise<void> {
    setSubmitting(true);
    await onSubmit(resolveFeedbackReason(selection, details));
    setSubmitting(false);
  }

  return (
    <Dialog open onOpenChange={onCancel}>
      <DialogContent className="max-w-104" aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>Rate response</DialogTitle>
          <p className="flex items-center gap-1.5 text-sm text-muted-foreground">
            Your rating:
            <span className="flex items-center gap-1 font-medium text-foreground">
              <Icon aria-hidden className="size-3.5" />
              {verdict}
            </span>
          </p>
        </DialogHeader>
        <div className="flex flex-col gap-1.5">
          <span className="text-xs font-medium text-muted-foreground">Why? (optional)</span>
          <SelectMenu
            ariaLabel="Why? (optional)"
            placeholder="Select a reason"
            value={selection}
            options={buildReasonOptions(sentiment, isAutoModel).map((reason) => ({ id: reason, label: reason }))}
            onChange={setSelection}
          />
          {selection === SOMETHING_ELSE && (
            <textarea
              ref={field}
              rows={3}
              aria-label="Tell us more"
              placeholder="Tell us more"
              value={details}
              onChange={({ target }) => setDetails(beginningOf(target.value, REASON_MAX_LENGTH))}
              className={cn(FIELD, 'mt-1.5 block h-auto resize-none py-1.5')}
            />
          )}
        </div>
        <DialogFooter>
          <Button variant="outline" onClick={onCancel}>
            Cancel
          </Button>
          <Button busy={isSubmitting} onClick={() => void submit()}>
            Submit
          </Button>
        </DialogFooter>
        <DialogCloseButton onClose={onCancel} />
      </DialogContent>
    </Dialog>
  );
}
