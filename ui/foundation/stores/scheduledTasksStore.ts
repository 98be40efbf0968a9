// The scheduled tasks, as the main process stores them.
import { create } from 'zustand';
import type { MainEvent } from '@/bridge/events';
import type { ScheduledTask, ScheduledTaskInput } from '@/shared/types/scheduledTask';
import { ipc } from '../ipc';

/** If a call fails, it rejects and the list stays unchanged. */
interface ScheduledTasksState {
  tasks: readonly ScheduledTask[];
  /** Whether a list has arrived at least once. */
  loaded: boolean;

  loadTasks(): Promise<void>;
  createTask(input: ScheduledTaskInput): Promise<ScheduledTask>;
  updateTask(input: ScheduledTaskInput & { id: string }): Promise<ScheduledTask>;
  setTaskEnabled(id: string, enabled: boolean): Promise<ScheduledTask>;
  deleteTask(id: string): Promise<void>;
  applyEvent(event: MainEvent): void;
}

export const useScheduledTasksStore = create<ScheduledTasksState>()((set, get) => {
  function replace(task: ScheduledTask): ScheduledTask {
    set(({ tasks }) => ({ tasks: tasks.map((known) => (known.id === task.id ? task : known)) }));
    return task;
  }
  return {
    tasks: [],
    loaded: false,

    async loadTasks() {
      const before = get().tasks;
      const tasks = await ipc.listScheduledTasks();
      // A list that arrived in the meantime is newer than the reply.
      set(get().tasks === before ? { tasks, loaded: true } : { loaded: true });
    },
    async createTask(input) {
      const task = await ipc.createScheduledTask(input);
      // The list with the task in it may have been pushed before the reply.
      set(({ tasks }) => (tasks.some(({ id }) => id === task.id) ? {} : { tasks: [...tasks, task] }));
      return task;
    },
    updateTask: async (input) => replace(await ipc.updateScheduledTask(input)),
    setTaskEnabled: async (id, enabled) => replace(await ipc.setScheduledTaskEnabled(id, enabled)),
    async deleteTask(id) {
      await ipc.deleteScheduledTask(id);
      set(({ tasks }) => ({ tasks: tasks.filter((task) => task.id !== id) }));
    },
    applyEvent(event) {
      if (event.type === 'scheduledTasksChanged') set({ tasks: event.tasks, loaded: true });
    },
  };
});
