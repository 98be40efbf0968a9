// Scheduled tasks and their missed runs. Every change sends the complete list to the page.
import { z } from 'zod';
import type { OperationName } from '@/bridge/operations';
import { scheduledTaskInputSchema } from '@/shared/types/scheduledTask';
import { registerHandler, registerPlainHandler, validate } from './registerHandler';
import type { IpcServices } from './services';

const taskSchema = z.object({ id: z.string().min(1) });
const updateSchema = scheduledTaskInputSchema.extend(taskSchema.shape);
const enabledSchema = taskSchema.extend({ enabled: z.boolean() });
const resolveSchema = z.object({ taskId: z.string().min(1), action: z.enum(['run', 'skip']) });

export function registerScheduledTaskHandlers(services: IpcServices): OperationName[] {
  const { channels, scheduledTaskStore: store, missedRunsTracker, scheduledRunService, emit } = services;
  const announce = async () => emit({ type: 'scheduledTasksChanged', tasks: await store.listTasks() });
  return [
    registerPlainHandler(channels, 'listScheduledTasks', () => store.listTasks()),
    registerHandler(channels, 'createScheduledTask', async (payload) => {
      const task = await store.createTask(validate('createScheduledTask', scheduledTaskInputSchema, payload));
      await announce();
      return task;
    }),
    registerHandler(channels, 'updateScheduledTask', async (payload) => {
      const { id, ...input } = validate('updateScheduledTask', updateSchema, payload);
      const before = await store.getTask(id);
      const task = await store.updateTask(id, () => input);
      missedRunsTracker.taskEdited(before, task);
      await announce();
      return task;
    }),
    registerHandler(channels, 'deleteScheduledTask', async (payload) => {
      const { id } = validate('deleteScheduledTask', taskSchema, payload);
      await store.deleteTask(id);
      missedRunsTracker.clearForTask(id);
      await announce();
    }),
    registerHandler(channels, 'setScheduledTaskEnabled', async (payload) => {
      const { id, enabled } = validate('setScheduledTaskEnabled', enabledSchema, payload);
      const task = await store.setTaskEnabled(id, enabled);
      missedRunsTracker.clearForTask(id);
      await announce();
      return task;
    }),
    registerHandler(channels, 'runScheduledTaskNow', (payload) =>
      scheduledRunService.runTaskNow(validate('runScheduledTaskNow', taskSchema, payload).id),
    ),
    registerPlainHandler(channels, 'listMissedRuns', () => missedRunsTracker.list()),
    registerHandler(channels, 'resolveMissedRun', (payload) => {
      const { taskId, action } = validate('resolveMissedRun', resolveSchema, payload);
      return missedRunsTracker.resolve(taskId, action);
    }),
  ];
}
