// Descriptions of scheduled tasks for the agent.
import type { ScheduledTask } from '@/shared/types/scheduledTask';
import { describeSchedule, formatRunTimestamp, nextOccurrence } from '@/shared/utils/schedule';

const stateOf = ({ enabled }: ScheduledTask): string => (enabled ? 'Enabled' : 'Paused');

function nextRunOf({ enabled, schedule }: ScheduledTask): string {
  const next = enabled ? nextOccurrence(schedule, Date.now()) : null;
  return next === null ? '—' : formatRunTimestamp(next);
}

export const buildTaskRecap = (task: ScheduledTask): string =>
  [
    `Scheduled task "${task.name}"`,
    `Schedule: ${describeSchedule(task.schedule)}`,
    `Target: ${task.target.kind === 'chat' ? 'Chat' : `Project: ${task.target.projectId}`}`,
    `Permission mode: ${task.permissionMode}`,
    `State: ${stateOf(task)}`,
    `Next run: ${nextRunOf(task)}`,
    `Origin: ${task.origin ?? 'dialog'}`,
  ].join('\n');

export const taskLine = (task: ScheduledTask): string =>
  `"${task.name}" — ${describeSchedule(task.schedule)}, ${stateOf(task)}, next: ${nextRunOf(task)}`;
