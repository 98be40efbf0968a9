// The top bar's button for scheduled tasks, and their dialog, which is loaded when it is first opened.
import { CalendarClock } from 'lucide-react';
import { lazy, Suspense, useState } from 'react';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { useFirstOpening } from '@/ui/foundation/kit/useFirstOpening';

const ScheduledTasksDialog = lazy(() =>
  import('./ScheduledTasksDialog').then((all) => ({ default: all.ScheduledTasksDialog })),
);

export function ScheduledTasksEntry() {
  const [open, setOpen] = useState(false);
  const mounted = useFirstOpening(open);
  return (
    <>
      <IconButton
        icon={<CalendarClock />}
        label="Scheduled tasks"
        onClick={() => setOpen(true)}
        className="app-no-drag size-7 p-0"
      />
      <Suspense>{mounted && <ScheduledTasksDialog open={open} onOpenChange={setOpen} />}</Suspense>
    </>
  );
}
