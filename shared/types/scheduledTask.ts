// Tasks that the agent does by itself at set times: as the user enters them, as they are stored, and what the page asks
// about them.
import { z } from 'zod';
import { permissionModeSchema } from './session';

export const timeSchema = z.string().regex(/^([01]\d|2[0-3]):[0-5]\d$/, { message: 'expected HH:mm' });
const weekdaySchema = z.int().min(0).max(6);

/** Times are those of the local clock. Weekdays count from Sunday, 0. */
export const taskScheduleSchema = z.discriminatedUnion('frequency', [
  z.object({ frequency: z.literal('manual') }),
  z.object({ frequency: z.literal('hourly'), minute: z.int().min(0).max(59) }),
  z.object({ frequency: z.literal('daily'), time: timeSchema }),
  z.object({ frequency: z.literal('weekdays'), time: timeSchema }),
  z.object({ frequency: z.literal('weekly'), time: timeSchema, weekdays: z.array(weekdaySchema).min(1) }),
  /** In a shorter month on its last day. */
  z.object({ frequency: z.literal('monthly'), time: timeSchema, dayOfMonth: z.int().min(1).max(31) }),
]);
export type TaskSchedule = z.infer<typeof taskScheduleSchema>;

/** Only chats can run by themselves; a project is stored and shown. */
export const scheduledTaskTargetSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('chat') }),
  z.object({ kind: z.literal('project'), projectId: z.string().min(1), isWorktree: z.boolean(), baseRef: z.string() }),
]);

/** How many days a run is kept; null for ever. */
export const retentionDaysSchema = z.literal([1, 3, 7, 14, 30, null]);

/** Stands for the model that new chats get at the time of the run. */
export const TASK_MODEL_DEFAULT = 'default';
export const TASK_PERMISSION_MODE_DEFAULT = 'auto';
export const TASK_RETENTION_DAYS_DEFAULT = 7;

export const scheduledTaskInputSchema = z.object({
  name: z.string().trim().min(1),
  /** What a run sends to the agent. */
  instructions: z.string().trim().min(1),
  target: scheduledTaskTargetSchema,
  schedule: taskScheduleSchema,
  permissionMode: permissionModeSchema,
  model: z.string().min(1),
  retentionDays: retentionDaysSchema,
});
export type ScheduledTaskInput = z.infer<typeof scheduledTaskInputSchema>;

/** Times are epoch milliseconds. */
export const scheduledTaskSchema = scheduledTaskInputSchema.extend({
  id: z.string().min(1),
  enabled: z.boolean(),
  /** Whatever was due until then has been dealt with: it ran, was told as missed, or never counted. */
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

/** An occurrence that nobody was there for. A task has one at most. */
export interface MissedRunEntry {
  taskId: string;
  taskName: string;
  /** Epoch milliseconds. */
  missedAt: number;
}
