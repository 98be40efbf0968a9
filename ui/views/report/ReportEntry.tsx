// The feedback button in the top bar. The dialog that it shares with "/bug" is loaded when it is first opened.
import { MessageCircle } from 'lucide-react';
import { lazy, Suspense, useEffect, useState } from 'react';
import { Button } from '@/ui/foundation/kit/Button';
import { useFirstOpening } from '@/ui/foundation/kit/useFirstOpening';
import { readStored } from '@/ui/foundation/storedRecord';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { UNSENT_REPORT_KEY, reportDraftSchema } from './reportTypes';

const BugReportDialog = lazy(() => import('./BugReportDialog').then((all) => ({ default: all.BugReportDialog })));

export function ReportEntry() {
  const open = useUiStore((state) => state.bugReportOpen);
  const prefill = useUiStore((state) => state.bugReportPrefill);
  const { openBugReport, setBugReportOpen } = useUiStore.getState();
  const [unsent] = useState(() => readStored(UNSENT_REPORT_KEY, reportDraftSchema));
  useEffect(() => {
    if (unsent) openBugReport(unsent);
  }, [unsent, openBugReport]);
  const mounted = useFirstOpening(open);
  return (
    <>
      <Button
        variant="outline"
        size="xs"
        aria-label="Send feedback"
        onClick={() => openBugReport()}
        className="app-no-drag mx-1.5 rounded-full"
      >
        <MessageCircle />
        Feedback
      </Button>
      <Suspense>
        {mounted && (
          <BugReportDialog
            open={open}
            onOpenChange={setBugReportOpen}
            initialMessage={prefill?.message}
            initialReportType={prefill?.reportType}
          />
        )}
      </Suspense>
    </>
  );
}
