// Tracks runs of scheduled tasks that were missed, for example because the application wasn't running. They are kept in
// memory until the user runs or skips them.
import type { Emit } from '@/bridge/events';
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import type { MissedRunEntry, ScheduledTask } from '@/shared/types/scheduledTask';
import { nextOccurrence, schedulesEqual } from '@/shared/utils/schedule';
import type { ScheduledTaskStore } from './scheduledTaskStore';

const log = createLogger('missedRunsTracker');

/** An occurrence still runs automatically until it is older than this. */
export const MISSED_GRACE_MS = 90_000;

/**
 * Returns the first occurrence that has not been handled, if it is too old to run automatically. Callers that already
 * know this occurrence pass it as `due`.
 */
export function missedOccurrence(
  { enabled, schedule, lastHandledOccurrence }: ScheduledTask,
  now: number,
  due?: number | null,
): number | null {
  if (!enabled || lastHandledOccurrence === null) return null;
  const occurrence = due ?? nextOccurrence(schedule, lastHandledOccurrence);
  return occurrence !== null && now - occurrence > MISSED_GRACE_MS ? occurrence : null;
}

export interface MissedRunsDeps extends Pick<ScheduledTaskStore, 'listTasks' | 'markHandled'> {
  runNow(taskId: string): Promise<{ sessionId: string }>;
  now(): number;
  emit: Emit;
}

export class MissedRunsTracker {
  private readonly entries = new Map<string, MissedRunEntry>();
  private readonly resolving = new Set<string>();
  /** Tasks whose missed run was started, but could not be marked as handled. They must not be started again. */
  private readonly started = new Set<string>();

  constructor(private readonly deps: MissedRunsDeps) {}

  list(): MissedRunEntry[] {
    return [...this.entries.values()];
  }

  recordMissed({ id, name }: Pick<ScheduledTask, 'id' | 'name'>, missedAt: number): void {
    const known = this.entries.get(id);
    if (known?.missedAt === missedAt && known.taskName === name) return;
    if (known?.missedAt !== missedAt) this.started.delete(id);
    this.entries.set(id, { taskId: id, taskName: name, missedAt });
    this.push();
  }

  /** Updates the task's name. */
  refreshTask(task: Pick<ScheduledTask, 'id' | 'name'>): void {
    const entry = this.entries.get(task.id);
    if (entry) this.recordMissed(task, entry.missedAt);
  }

  /** A missed run belongs to the schedule that the task had at that time, so a new schedule removes it. */
  taskEdited(before: ScheduledTask | undefined, after: ScheduledTask): void {
    const isSame = after.target.kind === 'chat' && before && schedulesEqual(before.schedule, after.schedule);
    if (isSame) this.refreshTask(after);
    else this.clearForTask(after.id);
  }

  clearForTask(taskId: string): void {
    this.started.delete(taskId);
    if (this.entries.delete(taskId)) this.push();
  }

  /** Throws if the run could not be started, so that the user can try again. */
  async resolve(taskId: string, action: 'run' | 'skip'): Promise<void> {
    if (this.resolving.has(taskId)) return log.debug('resolve already in flight for task, ignoring:', taskId);
    const missedAt = this.entries.get(taskId)?.missedAt;
    if (missedAt === undefined) return;
    if (action === 'run' && this.started.has(taskId)) {
      return log.debug('run already started for task, ignoring repeat run:', taskId);
    }
    const { runNow, markHandled, now } = this.deps;
    this.resolving.add(taskId);
    try {
      if (action === 'run') {
        await runNow(taskId);
        if (this.entries.get(taskId)?.missedAt === missedAt) this.started.add(taskId);
      }
      await markHandled(taskId, now());
      const isNewer = (this.entries.get(taskId)?.missedAt ?? missedAt) !== missedAt;
      if (isNewer) log.debug('newer occurrence recorded during resolve, keeping entry for task:', taskId);
      else this.clearForTask(taskId);
      await this.announceTasks();
    } finally {
      this.resolving.delete(taskId);
    }
  }

  private async announceTasks(): Promise<void> {
    try {
      this.deps.emit({ type: 'scheduledTasksChanged', tasks: await this.deps.listTasks() });
    } catch (error) {
      log.error('missed run resolved but task-list refresh failed:', loggedMessage(error));
    }
  }

  private push(): void {
    this.deps.emit({ type: 'missedRunsChanged', entries: this.list() });
  }

  dispose(): void {
    this.entries.clear();
    this.resolving.clear();
    this.started.clear();
  }
}
