// Tasks that the agent runs automatically at set times: the user's input, the stored record, and missed runs.
import { z } from 'zod';
import { permissionModeSchema } from './session';

export const timeSchema = z.string().regex(/^([01]\d|2[0-3]):[0-5]\d$/, { message: 'expected HH:mm' });
const weekdaySchema = z.int().min(0).max(6);

/** Times are in local time. Weekdays are numbered from 0 (Sunday). */
export const taskScheduleSchema = z.discriminatedUnion('frequency', [
  z.object({ frequency: z.literal('manual') }),
  z.object({ frequency: z.literal('hourly'), minute: z.int().min(0).max(59) }),
  z.object({ frequency: z.literal('daily'), time: timeSchema }),
  z.object({ frequency: z.literal('weekdays'), time: timeSchema }),
  z.object({ frequency: z.literal('weekly'), time: timeSchema, weekdays: z.array(weekdaySchema).min(1) }),
  /** In months without that day, the task runs on the last day. */
  z.object({ frequency: z.literal('monthly'), time: timeSchema, dayOfMonth: z.int().min(1).max(31) }),
]);
export type TaskSchedule = z.infer<typeof taskScheduleSchema>;

/** Only chats can run automatically. A project target is only stored and displayed. */
export const scheduledTaskTargetSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('chat') }),
  z.object({ kind: z.literal('project'), projectId: z.string().min(1), isWorktree: z.boolean(), baseRef: z.string() }),
]);

/** How many days a run's session is kept; null means forever. */
export const retentionDaysSchema = z.literal([1, 3, 7, 14, 30, null]);

/** Means the model that new chats use at the time of the run. */
export const TASK_MODEL_DEFAULT = 'default';
export const TASK_PERMISSION_MODE_DEFAULT = 'auto';
export const TASK_RETENTION_DAYS_DEFAULT = 7;

export const scheduledTaskInputSchema = z.object({
  name: z.string().trim().min(1),
  /** The prompt that each run sends to the agent. */
  instructions: z.string().trim().min(1),
  target: scheduledTaskTargetSchema,
  schedule: taskScheduleSchema,
  permissionMode: permissionModeSchema,
  model: z.string().min(1),
  retentionDays: retentionDaysSchema,
});
export type ScheduledTaskInput = z.infer<typeof scheduledTaskInputSchema>;

/** Times are in epoch milliseconds. */
export const scheduledTaskSchema = scheduledTaskInputSchema.extend({
  id: z.string().min(1),
  enabled: z.boolean(),
  /** Everything due up to this time has been handled: it ran, was reported as missed, or didn't count. */
  lastHandledOccurrence: z.number().nullable(),
  createdAt: z.number(),
  updatedAt: z.number(),
  origin: z.enum(['dialog', 'chat']).optional(),
});
export type ScheduledTask = z.infer<typeof scheduledTaskSchema>;

export const SCHEDULED_TASKS_SCHEMA_VERSION = 1;
export const scheduledTasksFileSchema = z.object({
  version: z.literal(SCHEDULED_TASKS_SCHEMA_VERSION),
  tasks: z.array(scheduledTaskSchema),
});

/** A run that was missed, for example because the application wasn't running. There is at most one per task. */
export interface MissedRunEntry {
  taskId: string;
  taskName: string;
  /** Epoch milliseconds. */
  missedAt: number;
}
