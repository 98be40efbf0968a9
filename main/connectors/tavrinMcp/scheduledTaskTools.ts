// Tools with which the agent of a chat manages the user's scheduled tasks.
import { z } from 'zod';
import type { Emit } from '@/bridge/events';
import type { MissedRunsTracker } from '@/main/scheduled/missedRuns';
import { type ScheduledRunService, UnsupportedTaskTargetError } from '@/main/scheduled/scheduledRunService';
import type { ScheduledTaskStore } from '@/main/scheduled/scheduledTaskStore';
import type { SessionStore } from '@/main/sessions/sessionStore';
import {
  type ScheduledTask,
  type ScheduledTaskInput,
  scheduledTaskInputSchema,
  TASK_MODEL_DEFAULT,
  TASK_PERMISSION_MODE_DEFAULT,
  TASK_RETENTION_DAYS_DEFAULT,
} from '@/shared/types/scheduledTask';
import { PERMISSION_MODE_VALUES, type PermissionMode } from '@/shared/types/session';
import { schedulesEqual } from '@/shared/utils/schedule';
import { buildTaskRecap, taskLine } from './taskTexts';
import { defineTavrinToolCollection } from './toolCollection';
import { mcpToolError, NotAllowedError, type TavrinToolResult } from './toolProvider';

export interface ScheduledTaskToolServices {
  store: Pick<
    ScheduledTaskStore,
    'listTasks' | 'getTask' | 'createTask' | 'updateTask' | 'setTaskEnabled' | 'deleteTask'
  >;
  sessionStore: Pick<SessionStore, 'permissionModeOf'>;
  runService: Pick<ScheduledRunService, 'runTaskNow'>;
  missedRuns: Pick<MissedRunsTracker, 'clearForTask' | 'taskEdited'>;
  emit: Emit;
}

/**
 * For each permission mode of a chat, the modes of the tasks that its agent may write or start. Otherwise, an agent that
 * has to ask first could have a task do the same without asking.
 */
const ALLOWED_TASK_MODES: Record<PermissionMode, readonly PermissionMode[]> = {
  plan: ['plan'],
  default: ['default', 'plan', 'auto'],
  auto: ['default', 'plan', 'auto'],
  yolo: PERMISSION_MODE_VALUES,
};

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
      async handler({ enabled = true, ...given }, services, sessionId) {
        const chatMode = modeOfChat(services, sessionId);
        const defaultMode = chatMode === 'plan' ? 'plan' : TASK_PERMISSION_MODE_DEFAULT;
        const input: ScheduledTaskInput = {
          ...given,
          target: { kind: 'chat' },
          permissionMode: given.permissionMode ?? defaultMode,
          model: given.model ?? TASK_MODEL_DEFAULT,
          retentionDays: given.retentionDays ?? TASK_RETENTION_DAYS_DEFAULT,
        };
        checkTaskMode(chatMode, input.permissionMode);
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
      handler: ({ id, ...patch }, services, sessionId) =>
        withTask(services, id, async (before) => {
          const task = await services.store.updateTask(id, (current) => {
            const edited = { ...current, ...patch, retentionDays: patch.retentionDays ?? current.retentionDays };
            const { instructions, permissionMode, enabled } = edited;
            const isRewritten = instructions !== current.instructions || permissionMode !== current.permissionMode;
            // A task can also be started by moving its next run to the next minute.
            const isRescheduled = !current.enabled || !schedulesEqual(edited.schedule, current.schedule);
            if (isRewritten || (enabled && isRescheduled))
              checkTaskMode(modeOfChat(services, sessionId), permissionMode);
            return edited;
          });
          if (task.enabled !== before.enabled) services.missedRuns.clearForTask(id);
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
      handler: ({ id, enabled }, services, sessionId) =>
        withTask(services, id, async (before) => {
          if (enabled && !before.enabled) checkTaskMode(modeOfChat(services, sessionId), before.permissionMode);
          const task = await services.store.setTaskEnabled(id, enabled);
          services.missedRuns.clearForTask(id);
          return changed(services, task);
        }),
    }),
    tool({
      name: 'run_scheduled_task_now',
      description: 'Run a scheduled task immediately without shifting its schedule.',
      schema: z.strictObject({ id }),
      handler: ({ id }, services, sessionId) =>
        withTask(services, id, async ({ name, permissionMode }) => {
          checkTaskMode(modeOfChat(services, sessionId), permissionMode);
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

/** Returns the mode that the user chose, whatever the agent reports. A deleted chat has the strictest one. */
const modeOfChat = ({ sessionStore }: ScheduledTaskToolServices, sessionId: string): PermissionMode =>
  sessionStore.permissionModeOf(sessionId) ?? 'plan';

function checkTaskMode(chatMode: PermissionMode, taskMode: PermissionMode): void {
  const allowed = ALLOWED_TASK_MODES[chatMode];
  if (allowed.includes(taskMode)) return;
  throw new NotAllowedError(
    `This chat can't save or run a task with the permission mode "${taskMode}", only with: ${allowed.join(', ')}. The user can choose another mode in the task's dialog.`,
  );
}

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
