// A task in the dialog's list: its name, schedule and next run.
import { memo } from 'react';
import type { ScheduledTask } from '@/shared/types/scheduledTask';
import { describeSchedule } from '@/shared/utils/schedule';
import { cn } from '@/ui/foundation/kit/cn';
import { rowStopProps } from '@/ui/foundation/kit/useRowFocus';
import { useTimeLabel } from '@/ui/foundation/kit/useTimeLabel';
import { nextRunLabel } from './taskLabels';

interface TaskListItemProps {
  task: ScheduledTask;
  selected: boolean;
  /** The item is the one that Tab focuses in the list. */
  isStop: boolean;
  onSelect(taskId: string): void;
}

export const TaskListItem = memo(function TaskListItem({ task, selected, isStop, onSelect }: TaskListItemProps) {
  const nextRun = useTimeLabel((now) => nextRunLabel(task, now));
  return (
    <button
      type="button"
      aria-current={selected || undefined}
      title={task.name}
      data-row={task.id}
      {...rowStopProps(isStop)}
      onClick={() => onSelect(task.id)}
      className={cn(
        'flex shrink-0 flex-col rounded-md px-2.5 py-1.5 text-left -outline-offset-2 transition-colors',
        selected ? 'bg-selected' : 'hover:bg-hover',
      )}
    >
      <span className={cn('w-full truncate font-medium', !task.enabled && 'text-muted-foreground')}>{task.name}</span>
      {/* If the text wraps, the dot starts the new line, outside the box, where it is clipped. */}
      <span className="w-full overflow-hidden text-xs text-muted-foreground">
        <span className="-ml-3 flex flex-wrap">
          <span className="pl-3">{describeSchedule(task.schedule)}</span>
          <span>
            <span className="inline-block w-3 text-center whitespace-pre"> · </span>
            {nextRun}
          </span>
        </span>
      </span>
    </button>
  );
});
