// The only code that reads and writes the file of scheduled tasks. The file is read once; after that, the list in
// memory matches the last successful write. Callers always receive copies.
import { randomUUID } from 'node:crypto';
import fs from 'node:fs/promises';
import path from 'node:path';
import { atomicWriteJson } from '@/main/core/atomicWrite';
import { isEnoent, notStored } from '@/main/core/errors';
import { KeyedWriteQueue } from '@/main/core/keyedWriteQueue';
import { createLogger } from '@/main/core/logging';
import { makePrivateDir } from '@/main/core/privateFiles';
import {
  SCHEDULED_TASKS_SCHEMA_VERSION,
  scheduledTaskInputSchema,
  scheduledTasksFileSchema,
  type ScheduledTask,
  type ScheduledTaskInput,
} from '@/shared/types/scheduledTask';
import { schedulesEqual } from '@/shared/utils/schedule';

const log = createLogger('scheduledTasks');

export const taskNotFound = (id: string): Error => new Error(`Scheduled task "${id}" not found`);

type TaskEdit = ScheduledTaskInput & Partial<Pick<ScheduledTask, 'enabled'>>;

export class ScheduledTaskStore {
  /** Readers and changes share the first read. A second read could replace a new task with an empty list. */
  private tasks: Promise<ScheduledTask[]> | undefined;
  private readonly changes = new KeyedWriteQueue();
  private lastNotice?: string;

  constructor(
    private readonly file: string,
    /** Called with a message for the user if the file can't be read, because no tasks run then. */
    private readonly onUnreadable: (notice: string) => void = () => {},
  ) {}

  async listTasks(): Promise<ScheduledTask[]> {
    return structuredClone(await this.current());
  }

  async getTask(id: string): Promise<ScheduledTask | undefined> {
    return structuredClone((await this.current()).find((task) => task.id === id));
  }

  createTask(input: ScheduledTaskInput, origin?: ScheduledTask['origin']): Promise<ScheduledTask> {
    return this.inTurn(async (tasks, now) => {
      const task: ScheduledTask = {
        ...editableFields(input),
        id: randomUUID(),
        enabled: true,
        lastHandledOccurrence: now,
        createdAt: now,
        updatedAt: now,
        ...(origin && { origin }),
      };
      await this.write([...tasks, task]);
      return structuredClone(task);
    });
  }

  /**
   * `edit` receives the task as it is after all earlier changes. If it throws, the task stays as it is. The cursor only
   * moves if the schedule changes or the task is resumed. Otherwise an edit could skip the next occurrence.
   */
  updateTask(id: string, edit: (task: ScheduledTask) => TaskEdit): Promise<ScheduledTask> {
    return this.changeKnown(id, (task, now) => {
      const { enabled = task.enabled, ...input } = edit(task);
      const isResumed = enabled && !task.enabled;
      const keepsCursor = !isResumed && schedulesEqual(task.schedule, input.schedule);
      return {
        ...editableFields(input),
        enabled,
        lastHandledOccurrence: keepsCursor ? task.lastHandledOccurrence : now,
      };
    });
  }

  /** Also moves the cursor when a task is resumed, so that occurrences during the pause don't run afterwards. */
  setTaskEnabled(id: string, enabled: boolean): Promise<ScheduledTask> {
    return this.changeKnown(id, (_task, now) => ({ enabled, ...(enabled && { lastHandledOccurrence: now }) }));
  }

  /** Marks everything that was due up to `until` as handled. Does nothing if the task has been deleted. */
  async markHandled(id: string, until: number): Promise<void> {
    await this.change(id, () => ({ lastHandledOccurrence: until }));
  }

  deleteTask(id: string): Promise<void> {
    return this.inTurn(async (tasks) => {
      const others = tasks.filter((task) => task.id !== id);
      if (others.length < tasks.length) await this.write(others);
    });
  }

  /** Forgets the list, so that the next call reads the file again. */
  dispose(): void {
    this.tasks = undefined;
  }

  // ---- Changes, one at a time

  private inTurn<T>(change: (tasks: ScheduledTask[], now: number) => Promise<T>): Promise<T> {
    return this.changes.enqueue(this.file, async () => change(await this.current(), Date.now()));
  }

  private change(
    id: string,
    changesOf: (task: ScheduledTask, now: number) => Partial<ScheduledTask>,
  ): Promise<ScheduledTask | undefined> {
    return this.inTurn(async (tasks, now) => {
      const index = tasks.findIndex((task) => task.id === id);
      const task = tasks[index];
      if (!task) return undefined;
      const changed = { ...task, ...changesOf(task, now), updatedAt: now };
      await this.write(tasks.with(index, changed));
      return structuredClone(changed);
    });
  }

  private async changeKnown(...change: Parameters<ScheduledTaskStore['change']>): Promise<ScheduledTask> {
    const changed = await this.change(...change);
    if (!changed) throw taskNotFound(change[0]);
    return changed;
  }

  // ---- The file

  private current(): Promise<ScheduledTask[]> {
    if (this.tasks) return this.tasks;
    const tasks = this.read();
    this.tasks = tasks;
    tasks.catch(() => {
      if (this.tasks === tasks) this.tasks = undefined;
    });
    return tasks;
  }

  private async read(): Promise<ScheduledTask[]> {
    const stored = await this.readText();
    if (stored !== null) {
      try {
        return scheduledTasksFileSchema.parse(JSON.parse(stored)).tasks;
      } catch (error) {
        await this.setAside(error);
      }
    }
    await this.writeFile([]);
    return [];
  }

  /** Returns null if there is no file. Other errors are thrown, because the file may be intact and readable later. */
  private async readText(): Promise<string | null> {
    try {
      return await fs.readFile(this.file, 'utf8');
    } catch (cause) {
      if (isEnoent(cause)) return null;
      const notice = `The scheduled tasks in ${this.file} can't be read. No task will run until this is fixed.`;
      this.notifyOnce(notice);
      throw new Error(notice, { cause });
    }
  }

  /** Throws if the file can't be moved. An empty list would otherwise replace the only copy of the user's tasks. */
  private async setAside(reason: unknown): Promise<void> {
    const backup = `${this.file}.corrupt-${Date.now()}`;
    try {
      await fs.rename(this.file, backup);
    } catch (cause) {
      const notice = `The scheduled tasks in ${this.file} can't be read. Repair or move this file, then try again.`;
      this.notifyOnce(notice);
      throw new Error(notice, { cause });
    }
    this.notifyOnce(
      `The scheduled tasks could not be read, so none of them will run. The old file was saved as ${backup}`,
    );
    log.warn({ tasksFile: this.file, backup }, 'the scheduled tasks could not be read and were set aside', reason);
  }

  /** Every check for due tasks fails for the same reason, so don't repeat the message. */
  private notifyOnce(notice: string): void {
    if (notice !== this.lastNotice) this.onUnreadable(notice);
    this.lastNotice = notice;
  }

  private async write(tasks: ScheduledTask[]): Promise<void> {
    await this.writeFile(tasks);
    this.tasks = Promise.resolve(tasks);
  }

  private async writeFile(tasks: ScheduledTask[]): Promise<void> {
    try {
      await makePrivateDir(path.dirname(this.file));
      await atomicWriteJson(this.file, { version: SCHEDULED_TASKS_SCHEMA_VERSION, tasks });
    } catch (cause) {
      throw notStored('The scheduled tasks', cause);
    }
  }
}

/** Callers may pass a whole task. */
const editableFields = (input: ScheduledTaskInput): ScheduledTaskInput => scheduledTaskInputSchema.parse(input);
