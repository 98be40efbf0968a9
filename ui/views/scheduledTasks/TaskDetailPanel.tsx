// The details of a task, and the actions for it.
import { Pause, Play, Trash2, Zap } from 'lucide-react';
import { useLayoutEffect, useRef } from 'react';
import type { ScheduledTask } from '@/shared/types/scheduledTask';
import { describeSchedule } from '@/shared/utils/schedule';
import { Badge } from '@/ui/foundation/kit/Badge';
import { Button } from '@/ui/foundation/kit/Button';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { SettingsCard } from '@/ui/foundation/kit/SettingsCard';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';
import { useTimeLabel } from '@/ui/foundation/kit/useTimeLabel';
import { PanelBody, PanelFooter, PanelHeader } from './panelLayout';
import { nextRunLabel } from './taskLabels';

interface RunNowControls {
  start(): void;
  pending: boolean;
  error?: string | undefined;
}

interface TaskDetailPanelProps {
  task: ScheduledTask;
  modelLabel: string;
  permissionLabel: string;
  onEdit(): void;
  onToggleEnabled(): void;
  onDelete(): void;
  actionError?: string | undefined;
  runNow: RunNowControls;
}

function RunNowButton({ start, pending, isChat }: RunNowControls & { isChat: boolean }) {
  const disabled = pending || !isChat;
  return (
    <Tooltip content={isChat ? 'Start a run now — the schedule is unaffected' : 'Only Chat targets can run yet'}>
      {/* The tooltip needs this wrapper, because a disabled button receives no pointer events. */}
      <span className="inline-flex" tabIndex={isChat ? undefined : 0}>
        <Button variant="outline" disabled={disabled} {...oncePerGesture(start)}>
          <Zap aria-hidden />
          {pending ? 'Starting…' : 'Run now'}
        </Button>
      </span>
    </Tooltip>
  );
}

/** Use the task's id as the `key`: the focus is only set when the panel mounts. */
export function TaskDetailPanel({ task, modelLabel, permissionLabel, ...actions }: TaskDetailPanelProps) {
  const { name, enabled, schedule, instructions, target } = task;
  const { runNow, actionError } = actions;
  const nextRun = useTimeLabel((now) => nextRunLabel(task, now));
  const editButton = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    // If the button that led here has disappeared, the focus is lost. Set it here, otherwise keyboard users would have
    // to start at the top again.
    if (document.activeElement === document.body) editButton.current?.focus();
  }, []);

  return (
    <section aria-label={name} className="flex min-h-0 flex-1 flex-col">
      <PanelHeader>
        <div className="min-w-0 flex-1">
          <h3 className="line-clamp-3 text-lg font-semibold wrap-anywhere select-text">{name}</h3>
          <p className="text-muted-foreground">{nextRun}</p>
        </div>
        <Badge variant={enabled ? 'success' : 'secondary'} className="mt-0.5">
          {enabled ? 'Enabled' : 'Paused'}
        </Badge>
      </PanelHeader>
      <PanelBody>
        <SettingsCard aria-label="Schedule" className="px-3 py-2.5">
          <h4 className="text-xs font-medium text-muted-foreground">Schedule</h4>
          <p>{describeSchedule(schedule)}</p>
        </SettingsCard>
        <div>
          <h4 className="pb-1 text-xs font-medium text-muted-foreground">Instructions</h4>
          <p className="text-base wrap-anywhere whitespace-pre-wrap select-text">{instructions}</p>
        </div>
        <p className="text-xs text-muted-foreground">{`Model: ${modelLabel} · Permissions: ${permissionLabel}`}</p>
      </PanelBody>
      {runNow.error && (
        <p role="alert" className="shrink-0 px-4 pb-3 text-destructive sm:px-6">
          {runNow.error}
        </p>
      )}
      <PanelFooter>
        {/* The error has a line of its own, so that no button moves away from under the pointer. */}
        {actionError && (
          <p role="alert" className="basis-full text-destructive">
            {actionError}
          </p>
        )}
        <RunNowButton {...runNow} isChat={target.kind === 'chat'} />
        {/* The form's “Save” was here, and a slow double click on it would pause the new task or edit it again. */}
        <div className="relative ml-auto flex gap-2 select-none after:pointer-events-none after:absolute after:inset-0 after:animate-catch-pointer">
          <Button variant="outline" {...oncePerGesture(actions.onToggleEnabled)}>
            {enabled ? <Pause aria-hidden /> : <Play aria-hidden />}
            {enabled ? 'Pause' : 'Resume'}
          </Button>
          {/* The form's “Cancel” was here. Some users click it again, because the dialog stays open. */}
          <div className="relative after:pointer-events-none after:absolute after:inset-0 after:animate-catch-pointer after:[animation-delay:1s]">
            <Button
              variant="outline"
              className="border-destructive/40 text-destructive hover:bg-destructive/10 active:bg-destructive/15"
              {...oncePerGesture(actions.onDelete)}
            >
              <Trash2 aria-hidden />
              Delete
            </Button>
          </div>
          <Button ref={editButton} {...oncePerGesture(actions.onEdit)}>
            Edit
          </Button>
        </div>
      </PanelFooter>
    </section>
  );
}
