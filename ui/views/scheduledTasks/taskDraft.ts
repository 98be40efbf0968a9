// A task while it is edited in the form. It has the fields of every frequency, so that nothing is lost when the user
// switches between frequencies.
import { z } from 'zod';
import {
  type ScheduledTask,
  type ScheduledTaskInput,
  TASK_PERMISSION_MODE_DEFAULT,
  TASK_RETENTION_DAYS_DEFAULT,
  type TaskSchedule,
} from '@/shared/types/scheduledTask';
import { permissionModeSchema } from '@/shared/types/session';

const taskDraftSchema = z.object({
  name: z.string(),
  instructions: z.string(),
  frequency: z.enum(['manual', 'hourly', 'daily', 'weekdays', 'weekly', 'monthly']),
  minute: z.number(),
  time: z.string(),
  weekdays: z.array(z.number()),
  dayOfMonth: z.number(),
  permissionMode: permissionModeSchema,
  /** If undefined, saving the task sets it to the current default model for new chats. */
  model: z.string().optional(),
});
export type TaskDraft = z.infer<typeof taskDraftSchema>;

/** A draft that the user has begun to edit. */
export const keptDraftSchema = taskDraftSchema.extend({
  /** The fields that the user has edited. Earlier versions didn't store them. */
  edits: taskDraftSchema.partial().optional(),
});
export type KeptDraft = z.infer<typeof keptDraftSchema>;

export const EMPTY_DRAFT: TaskDraft = {
  name: '',
  instructions: '',
  frequency: 'manual',
  minute: 0,
  time: '09:00',
  weekdays: [1],
  dayOfMonth: 1,
  permissionMode: TASK_PERMISSION_MODE_DEFAULT,
};

export interface WholeRange {
  min: number;
  max: number;
}
export const MINUTES: WholeRange = { min: 0, max: 59 };
export const DAYS_OF_MONTH: WholeRange = { min: 1, max: 31 };

/** Rounds to the nearest whole number in the range. */
export const clampToRange = ({ min, max }: WholeRange, value: number): number =>
  Math.min(max, Math.max(min, Math.round(value)));

export function draftSchedule({ frequency, minute, time, weekdays, dayOfMonth }: TaskDraft): TaskSchedule {
  switch (frequency) {
    case 'manual':
      return { frequency };
    case 'hourly':
      return { frequency, minute: clampToRange(MINUTES, minute) };
    case 'daily':
    case 'weekdays':
      return { frequency, time };
    case 'weekly':
      return { frequency, time, weekdays: weekdays.length > 0 ? weekdays : EMPTY_DRAFT.weekdays };
    case 'monthly':
      return { frequency, time, dayOfMonth: clampToRange(DAYS_OF_MONTH, dayOfMonth) };
  }
}

type Unshown = Pick<ScheduledTaskInput, 'target' | 'retentionDays'>;
const NEW_TASK: Unshown = { target: { kind: 'chat' }, retentionDays: TASK_RETENTION_DAYS_DEFAULT };

/** Keeps the values of an edited task that the form doesn't show. */
export const draftToInput = (
  draft: TaskDraft,
  defaultModelId: string,
  { target, retentionDays }: Unshown = NEW_TASK,
): ScheduledTaskInput => ({
  name: draft.name.trim(),
  instructions: draft.instructions.trim(),
  target,
  schedule: draftSchedule(draft),
  permissionMode: draft.permissionMode,
  model: draft.model ?? defaultModelId,
  retentionDays,
});

export const taskToDraft = ({ name, instructions, model, permissionMode, schedule }: ScheduledTask): TaskDraft => ({
  ...EMPTY_DRAFT,
  name,
  instructions,
  model,
  permissionMode,
  ...schedule,
});
