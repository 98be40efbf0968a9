// The dialog for feedback and bug reports. It stays mounted while it is closed, so that a report that is still being
// sent or has failed is there again when the dialog reopens, together with anything written in the meantime.
import { CircleCheck } from 'lucide-react';
import { lazy, Suspense, use, useEffect, useRef, useState } from 'react';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { Dialog, DialogContent, DialogFooter, DialogTitle } from '@/ui/foundation/kit/Dialog';
import { CLOSES_IMMEDIATELY } from '@/ui/foundation/kit/menuClasses';
import { keepStored, readStored } from '@/ui/foundation/storedRecord';
import { telemetrySettings } from '@/ui/foundation/telemetry/telemetrySettings';
import { BugReportForm } from './BugReportForm';
import { CannotSend } from './CannotSend';
import {
  REPORT_TYPE_COPY,
  type ReportDraft,
  reportDraftSchema,
  type ReportType,
  UNSENT_REPORT_KEY,
} from './reportTypes';
import { submitBugReport } from './submitBugReport';
import { loadScreenshotEditor, useReportScreenshot } from './useReportScreenshot';

const ScreenshotEditor = lazy(() => loadScreenshotEditor().then((all) => ({ default: all.ScreenshotEditor })));

interface BugReportDialogProps {
  open: boolean;
  onOpenChange(open: boolean): void;
  initialMessage?: string;
  initialReportType?: ReportType;
}

const EMPTY: ReportDraft = { message: '', reportType: 'feedback', includeLogs: true };

export function BugReportDialog({ open, onOpenChange, initialMessage, initialReportType }: BugReportDialogProps) {
  const canSend = use(telemetrySettings()).crashReports;
  // Restores an unsent draft after a reload, including the choice about session logs.
  const [draft, setDraft] = useState(() => readStored(UNSENT_REPORT_KEY, reportDraftSchema) ?? EMPTY);
  const [submitState, setSubmitState] = useState<'idle' | 'submitting' | 'success' | 'error'>('idle');
  const screenshot = useReportScreenshot();
  const isEditing = screenshot.stage === 'editing';
  const isCapturing = screenshot.stage === 'capturing';
  const change = (changes: Partial<ReportDraft>) => setDraft((current) => ({ ...current, ...changes }));

  const seed = open ? { message: initialMessage, reportType: initialReportType } : {};
  const [lastSeed, setLastSeed] = useState<{ message?: string; reportType?: ReportType }>({});
  if (seed.message !== lastSeed.message || seed.reportType !== lastSeed.reportType) {
    setLastSeed(seed);
    const { message = draft.message, reportType = draft.reportType } = seed;
    if (submitState === 'idle' && !isCapturing) change({ message, reportType });
    // The previous report is not finished yet, so add the new message to it.
    else if (seed.message) change({ message: `${draft.message}\n\n${seed.message}`.trim(), reportType });
  }

  const isPending = draft.message.trim() !== '' && (open || submitState !== 'idle');
  useEffect(() => keepStored(UNSENT_REPORT_KEY, isPending ? draft : undefined), [isPending, draft]);

  const messageField = useRef<HTMLTextAreaElement>(null);
  function focusMessage(): void {
    const field = messageField.current;
    field?.focus();
    field?.setSelectionRange(field.value.length, field.value.length);
  }
  const isReceived = submitState === 'success';
  const isForm = !isReceived && !isEditing;
  const wasForm = useRef(isForm);
  useEffect(() => {
    if (isForm && !wasForm.current) focusMessage();
    wasForm.current = isForm;
  }, [isForm]);

  async function submit(): Promise<void> {
    const message = draft.message.trim();
    if (message === '' || submitState === 'submitting') return;
    setSubmitState('submitting');
    try {
      await submitBugReport({
        message,
        includeSessionLogs: draft.includeLogs,
        screenshot: screenshot.attached ?? null,
      });
      // Keep text that was written while the report was being sent.
      setDraft((current) => (current.message === draft.message ? { ...current, message: '' } : current));
      setSubmitState('success');
    } catch (error) {
      console.warn('[bugReport] the report was not received:', error);
      setSubmitState('error');
    }
  }

  function close(): void {
    const isUnsent = isReceived && draft.message !== '';
    if (!isUnsent) onOpenChange(false);
    if (submitState === 'submitting') return;
    screenshot.discard();
    setSubmitState('idle');
    if (isReceived && !isUnsent) setDraft(EMPTY);
  }

  const holdsWork = !isReceived && (isEditing || draft.message.trim() !== '' || screenshot.attached !== undefined);

  function renderScreen() {
    if (!canSend) return <CannotSend message={draft.message} messageRef={messageField} onClose={close} />;
    if (isReceived) return <BugReportSuccess reportType={draft.reportType} onClose={close} />;
    if (isEditing && screenshot.raw) {
      return (
        <Suspense>
          <ScreenshotEditor
            src={screenshot.raw}
            initialCrop={screenshot.lastCrop}
            onConfirm={screenshot.confirmEdit}
            onCancel={screenshot.cancelEdit}
            onClose={close}
          />
        </Suspense>
      );
    }
    return (
      <BugReportForm
        draft={draft}
        onChange={change}
        messageRef={messageField}
        screenshot={screenshot.attached}
        captureFailed={screenshot.captureFailed}
        onCapture={() => void screenshot.capture()}
        onRecrop={screenshot.edit}
        onRemoveScreenshot={() => {
          screenshot.discard();
          focusMessage();
        }}
        isSending={submitState === 'submitting'}
        sendFailed={submitState === 'error'}
        onSubmit={() => void submit()}
        onClose={close}
      />
    );
  }

  return (
    <Dialog open={open && !isCapturing} onOpenChange={(next) => next || close()}>
      <DialogContent
        className={cn(CLOSES_IMMEDIATELY, isReceived || !canSend ? 'max-w-104' : isEditing ? 'max-w-160' : 'max-w-200')}
        preventCloseOnBackdropClick={holdsWork}
        onEscapeKeyDown={(event) => holdsWork && event.preventDefault()}
        onOpenAutoFocus={(event) => {
          event.preventDefault();
          if (messageField.current) focusMessage();
          // The dialog reopens by itself after a screenshot. Focus only the dialog then, so that a key meant for the
          // window doesn't press a button in the editor.
          else if (event.target instanceof HTMLElement) event.target.focus();
        }}
        {...(isReceived && { 'aria-describedby': undefined })}
      >
        {renderScreen()}
      </DialogContent>
    </Dialog>
  );
}

const BugReportSuccess = ({ reportType, onClose }: { reportType: ReportType; onClose(): void }) => (
  <>
    <div className="flex flex-col items-center gap-3 pt-4 text-center">
      <CircleCheck aria-hidden className="size-8 text-success" />
      <DialogTitle className="text-base">{REPORT_TYPE_COPY[reportType].success}</DialogTitle>
    </div>
    <DialogFooter className="sm:justify-center">
      <Button autoFocus onClick={onClose}>
        Close
      </Button>
    </DialogFooter>
  </>
);
