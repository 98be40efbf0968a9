// Tools with which the agent of a chat manages the user's scheduled tasks.
import { z } from 'zod';
import type { Emit } from '@/bridge/events';
import type { MissedRunsTracker } from '@/main/scheduled/missedRuns';
import { type ScheduledRunService, UnsupportedTaskTargetError } from '@/main/scheduled/scheduledRunService';
import type { ScheduledTaskStore } from '@/main/scheduled/scheduledTaskStore';
import {
  type ScheduledTask,
  type ScheduledTaskInput,
  scheduledTaskInputSchema,
  TASK_MODEL_DEFAULT,
  TASK_PERMISSION_MODE_DEFAULT,
  TASK_RETENTION_DAYS_DEFAULT,
} from '@/shared/types/scheduledTask';
import { buildTaskRecap, taskLine } from './taskTexts';
import { defineTavrinToolCollection } from './toolCollection';
import { mcpToolError, type TavrinToolResult } from './toolProvider';

export interface ScheduledTaskToolServices {
  store: Pick<
    ScheduledTaskStore,
    'listTasks' | 'getTask' | 'createTask' | 'updateTask' | 'setTaskEnabled' | 'deleteTask'
  >;
  runService: Pick<ScheduledRunService, 'runTaskNow'>;
  missedRuns: Pick<MissedRunsTracker, 'clearForTask' | 'taskEdited'>;
  emit: Emit;
}

const { name, instructions, schedule, permissionMode, model, retentionDays } = scheduledTaskInputSchema.shape;
const id = z.string().min(1);
const enabled = z.boolean();
const options = {
  permissionMode: permissionMode.optional(),
  model: model.optional(),
  retentionDays: retentionDays.optional(),
  enabled: enabled.optional(),
};

export const scheduledTaskToolCollection = defineTavrinToolCollection<ScheduledTaskToolServices>({
  applies: ({ scope }) => scope === 'chat',
  tools: (tool) => [
    tool({
      name: 'create_scheduled_task',
      description: 'Create a scheduled Chat task and show its recap. Always targets Chat.',
      schema: z.strictObject({ name, instructions, schedule, ...options }),
      async handler({ enabled = true, ...given }, services) {
        const input: ScheduledTaskInput = {
          ...given,
          target: { kind: 'chat' },
          permissionMode: given.permissionMode ?? TASK_PERMISSION_MODE_DEFAULT,
          model: given.model ?? TASK_MODEL_DEFAULT,
          retentionDays: given.retentionDays ?? TASK_RETENTION_DAYS_DEFAULT,
        };
        const task = await services.store.createTask(input, 'chat');
        return changed(services, enabled ? task : await services.store.setTaskEnabled(task.id, false));
      },
    }),
    tool({
      name: 'list_scheduled_tasks',
      description: 'List all scheduled tasks with one-line summaries.',
      schema: z.strictObject({}),
      ignoreArguments: true,
      async handler(_args, { store }) {
        const tasks = await store.listTasks();
        return { ok: true, data: { tasks }, text: tasks.map(taskLine).join('\n') || 'No scheduled tasks.' };
      },
    }),
    tool({
      name: 'update_scheduled_task',
      description:
        'Update a scheduled task with a partial patch (name, instructions, schedule, permissionMode, model, retentionDays, enabled).',
      schema: z.strictObject({
        id,
        name: name.optional(),
        instructions: instructions.optional(),
        schedule: schedule.optional(),
        ...options,
      }),
      handler: ({ id, enabled, ...patch }, services) =>
        withTask(services, id, async (before) => {
          const isSwitched = enabled !== undefined && enabled !== before.enabled;
          if (isSwitched) await services.store.setTaskEnabled(id, enabled);
          const retentionDays = patch.retentionDays ?? before.retentionDays;
          const task = await services.store.updateTask(id, { ...before, ...patch, retentionDays });
          if (isSwitched) services.missedRuns.clearForTask(id);
          else services.missedRuns.taskEdited(before, task);
          return changed(services, task);
        }),
    }),
    tool({
      name: 'delete_scheduled_task',
      description: 'Delete a scheduled task by id.',
      schema: z.strictObject({ id }),
      handler: ({ id }, services) =>
        withTask(services, id, async (task) => {
          await services.store.deleteTask(id);
          services.missedRuns.clearForTask(id);
          return changed(services, task, `Deleted scheduled task "${task.name}"`);
        }),
    }),
    tool({
      name: 'set_scheduled_task_enabled',
      description: 'Pause (false) or resume (true) a scheduled task by id.',
      schema: z.strictObject({ id, enabled }),
      handler: ({ id, enabled }, services) =>
        withTask(services, id, async () => {
          const task = await services.store.setTaskEnabled(id, enabled);
          services.missedRuns.clearForTask(id);
          return changed(services, task);
        }),
    }),
    tool({
      name: 'run_scheduled_task_now',
      description: 'Run a scheduled task immediately without shifting its schedule.',
      schema: z.strictObject({ id }),
      handler: ({ id }, services) =>
        withTask(services, id, async ({ name }) => {
          try {
            const { sessionId } = await services.runService.runTaskNow(id);
            const text = `Run started for scheduled task "${name}" (session ${sessionId})`;
            return { ok: true, data: { sessionId }, text };
          } catch (error) {
            if (error instanceof UnsupportedTaskTargetError) return mcpToolError('UNSUPPORTED_TARGET', error.message);
            throw error;
          }
        }),
    }),
  ],
});

async function withTask(
  { store }: ScheduledTaskToolServices,
  id: string,
  work: (task: ScheduledTask) => Promise<TavrinToolResult>,
): Promise<TavrinToolResult> {
  const task = await store.getTask(id);
  return task ? work(task) : mcpToolError('TASK_NOT_FOUND', `Scheduled task "${id}" not found`);
}

/** Called at the end of every change: notifies the page, and returns the current task to the agent. */
async function changed(
  { store, emit }: ScheduledTaskToolServices,
  task: ScheduledTask,
  text = buildTaskRecap(task),
): Promise<TavrinToolResult> {
  emit({ type: 'scheduledTasksChanged', tasks: await store.listTasks() });
  return { ok: true, data: { task }, text };
}
