// Scheduled tasks and their missed runs. Every change sends the complete list to the page.
import { z } from 'zod';
import { scheduledTaskInputSchema } from '@/shared/types/scheduledTask';
import { type Handlers, on } from './registerHandler';
import type { IpcServices } from './services';

const taskSchema = z.object({ id: z.string().min(1) });
const updateSchema = scheduledTaskInputSchema.extend(taskSchema.shape);
const enabledSchema = taskSchema.extend({ enabled: z.boolean() });
const resolveSchema = z.object({ taskId: z.string().min(1), action: z.enum(['run', 'skip']) });

export function scheduledTaskHandlers(services: IpcServices): Handlers {
  const { scheduledTaskStore: store, missedRunsTracker, scheduledRunService, emit } = services;
  const announce = async () => emit({ type: 'scheduledTasksChanged', tasks: await store.listTasks() });
  return {
    listScheduledTasks: () => store.listTasks(),
    createScheduledTask: on(scheduledTaskInputSchema, async (request) => {
      const task = await store.createTask(request);
      await announce();
      return task;
    }),
    updateScheduledTask: on(updateSchema, async ({ id, ...input }) => {
      const before = await store.getTask(id);
      const task = await store.updateTask(id, () => input);
      missedRunsTracker.taskEdited(before, task);
      await announce();
      return task;
    }),
    deleteScheduledTask: on(taskSchema, async ({ id }) => {
      await store.deleteTask(id);
      missedRunsTracker.clearForTask(id);
      await announce();
    }),
    setScheduledTaskEnabled: on(enabledSchema, async ({ id, enabled }) => {
      const task = await store.setTaskEnabled(id, enabled);
      missedRunsTracker.clearForTask(id);
      await announce();
      return task;
    }),
    runScheduledTaskNow: on(taskSchema, ({ id }) => scheduledRunService.runTaskNow(id)),
    listMissedRuns: () => missedRunsTracker.list(),
    resolveMissedRun: on(resolveSchema, ({ taskId, action }) => missedRunsTracker.resolve(taskId, action)),
  };
}
