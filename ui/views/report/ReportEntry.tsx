// The top bar's button for feedback, and the dialog for it and for "/bug", which is loaded when it is first opened.
import { MessageCircle } from 'lucide-react';
import { lazy, Suspense, useDeferredValue, useEffect, useState } from 'react';
import { Button } from '@/ui/foundation/kit/Button';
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
  const [wanted, setWanted] = useState(open);
  if (open && !wanted) setWanted(true);
  // Deferred, it shows as soon as it is loaded; after a fallback, even an empty one, React would wait 300 ms.
  const mounted = useDeferredValue(wanted);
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
