// The form for a report. `BugReportDialog` keeps its values.
import { Camera } from 'lucide-react';
import type { Ref, SubmitEvent } from 'react';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import {
  DialogCloseButton,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '@/ui/foundation/kit/Dialog';
import { FIELD } from '@/ui/foundation/kit/menuClasses';
import { RichSelect } from '@/ui/foundation/kit/RichSelect';
import { CheckboxRow } from '@/ui/settings/layout';
import { ReportContentsPanel } from './ReportContentsPanel';
import { REPORT_TYPE_COPY, REPORT_TYPE_OPTIONS, type ReportDraft } from './reportTypes';

interface BugReportFormProps {
  draft: ReportDraft;
  onChange(change: Partial<ReportDraft>): void;
  messageRef: Ref<HTMLTextAreaElement>;
  /** The picture that will be attached. */
  screenshot: string | undefined;
  captureFailed: boolean | undefined;
  onCapture(): void;
  onRecrop(): void;
  onRemoveScreenshot(): void;
  isSending: boolean;
  sendFailed: boolean;
  onSubmit(): void;
  onClose(): void;
}

export function BugReportForm({ draft, onChange, messageRef, isSending, sendFailed, ...props }: BugReportFormProps) {
  const { message, reportType, includeLogs } = draft;
  const copy = REPORT_TYPE_COPY[reportType];

  function submit(event: SubmitEvent): void {
    event.preventDefault();
    props.onSubmit();
  }

  return (
    <form onSubmit={submit} className="contents">
      <DialogHeader>
        <DialogTitle>{copy.title}</DialogTitle>
        <DialogDescription>{copy.description}</DialogDescription>
        <DialogCloseButton onClose={props.onClose} />
      </DialogHeader>
      <div className="grid gap-5 md:grid-cols-[20rem_1fr]">
        <div className="flex min-w-0 flex-col gap-4">
          <RichSelect
            mode="single"
            ariaLabel="Report type"
            options={REPORT_TYPE_OPTIONS}
            value={reportType}
            onValueChange={(id) => {
              const chosen = REPORT_TYPE_OPTIONS.find((option) => option.id === id);
              if (chosen) onChange({ reportType: chosen.id });
            }}
          />
          <textarea
            ref={messageRef}
            required
            rows={5}
            aria-label="Message"
            placeholder={copy.placeholder}
            value={message}
            onChange={({ target }) => onChange({ message: target.value })}
            className={cn(FIELD, 'block h-auto resize-none py-1.5')}
          />
          <ScreenshotControls {...props} />
          <CheckboxRow
            label="Include session logs"
            description="Attaches a timeline of the steps that ran in this session and how long each took. Your messages, replies, and file contents are not included."
            checked={includeLogs}
            onCheckedChange={(checked) => onChange({ includeLogs: checked })}
          />
        </div>
        <div className="min-w-0 md:order-first">
          <ReportContentsPanel includeLogs={includeLogs} includeScreenshot={props.screenshot !== undefined} />
        </div>
      </div>
      <DialogFooter className="sm:items-center">
        {sendFailed && (
          <p role="alert" className="flex-1 text-sm text-destructive">
            Failed to send the report. Please try again.
          </p>
        )}
        <Button type="submit" disabled={message.trim() === ''} busy={isSending}>
          {isSending ? 'Sending…' : copy.send}
        </Button>
      </DialogFooter>
    </form>
  );
}

type ScreenshotControlsProps = Pick<
  BugReportFormProps,
  'screenshot' | 'captureFailed' | 'onCapture' | 'onRecrop' | 'onRemoveScreenshot'
>;

function ScreenshotControls({ screenshot, captureFailed, ...props }: ScreenshotControlsProps) {
  if (screenshot) {
    return (
      <div className="flex items-center gap-3">
        <img
          src={screenshot}
          alt="Screenshot that will be attached"
          className="h-16 max-w-40 rounded-md border bg-code object-contain"
        />
        <Button variant="link" size="xs" onClick={props.onRecrop}>
          Re-crop
        </Button>
        <Button variant="link" size="xs" onClick={props.onRemoveScreenshot}>
          Remove
        </Button>
      </div>
    );
  }
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-1.5">
      <Button variant="outline" size="sm" onClick={props.onCapture}>
        <Camera />
        Add screenshot
      </Button>
      {captureFailed && (
        <p role="alert" className="text-sm text-destructive">
          Could not capture the window. Try again.
        </p>
      )}
    </div>
  );
}
