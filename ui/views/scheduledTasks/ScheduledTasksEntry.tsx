// The top bar's button for the scheduled tasks, and their dialog, which is loaded when it is first opened.
import { CalendarClock } from 'lucide-react';
import { lazy, Suspense, useDeferredValue, useState } from 'react';
import { IconButton } from '@/ui/foundation/kit/IconButton';

const ScheduledTasksDialog = lazy(() =>
  import('./ScheduledTasksDialog').then((all) => ({ default: all.ScheduledTasksDialog })),
);

export function ScheduledTasksEntry() {
  const [open, setOpen] = useState(false);
  const [wanted, setWanted] = useState(false);
  // Deferred, it shows as soon as it is loaded; after a fallback, even an empty one, React would wait 300 ms.
  const mounted = useDeferredValue(wanted);
  return (
    <>
      <IconButton
        icon={<CalendarClock />}
        label="Scheduled tasks"
        onClick={() => {
          setWanted(true);
          setOpen(true);
        }}
        className="app-no-drag size-7 p-0"
      />
      <Suspense>{mounted && <ScheduledTasksDialog open={open} onOpenChange={setOpen} />}</Suspense>
    </>
  );
}
