// Runs tasks by themselves: finds the occurrences that are due, begins a chat for each, sends it the task's
// instructions and records how that ended. A task's cursor moves before its run is set up, so that no failure on the way
// repeats a run: it is missed. While the application quits nothing is begun and no outcome is recorded: what it cuts off
// is settled at the next start.
import type { Emit } from '@/bridge/events';
import type { ConfigManager } from '@/main/core/config/configManager';
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { isAppQuitting } from '@/main/core/quitting';
import type { MessageSender } from '@/main/messageSender/messageSender';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { CHAT_DEFAULT_MODEL_ID } from '@/shared/constants/models';
import { TASK_MODEL_DEFAULT, type ScheduledTask } from '@/shared/types/scheduledTask';
import type { Session, SettledRunOutcome } from '@/shared/types/session';
import { formatRunTimestamp, nextOccurrence } from '@/shared/utils/schedule';
import { MISSED_GRACE_MS, missedOccurrence, type MissedRunsTracker } from './missedRuns';
import { taskNotFound, type ScheduledTaskStore } from './scheduledTaskStore';

const log = createLogger('scheduledRuns');

const DAY_MS = 86_400_000;

export interface ScheduledRunDeps {
  scheduledTaskStore: ScheduledTaskStore;
  sessionStore: Pick<SessionStore, 'create' | 'evict' | 'listMeta' | 'save' | 'settleRun'>;
  messageSender: Pick<MessageSender, 'send'>;
  configManager: Pick<ConfigManager, 'getConfig'>;
  emit: Emit;
  missedRuns: Pick<MissedRunsTracker, 'clearForTask' | 'recordMissed'>;
  homeDir(): string;
  now?(): number;
}

export class UnsupportedTaskTargetError extends Error {
  constructor(taskId: string) {
    super(`Scheduled task "${taskId}" targets a project — only Chat targets can run yet`);
  }
}

/** Node.js keeps the time zone that it started with until this variable is touched: the machine may have travelled. */
function followTimeZone(): void {
  if (process.env['TZ'] === undefined) delete process.env['TZ'];
}

export class ScheduledRunService {
  private fireInFlight = false;
  private rerunRequested = false;
  private readonly now: () => number;

  constructor(private readonly deps: ScheduledRunDeps) {
    this.now = deps.now ?? Date.now;
  }

  // ---- What is due

  /** One pass over all tasks. Calls that come during a pass lead to exactly one more. */
  async fireDueTasks(): Promise<void> {
    if (this.fireInFlight) {
      this.rerunRequested = true;
      return;
    }
    this.fireInFlight = true;
    try {
      followTimeZone();
      const now = this.now();
      for (const task of await this.deps.scheduledTaskStore.listTasks()) {
        if (isAppQuitting()) return;
        await this.handleDueTask(task, now);
      }
    } finally {
      this.fireInFlight = false;
      if (this.rerunRequested) {
        this.rerunRequested = false;
        this.fireDueTasks().catch((error: unknown) => log.error('coalesced fireDueTasks rerun failed', error));
      }
    }
  }

  /** Begins one run at most, or records one missed run, and never both. */
  private async handleDueTask({ id }: ScheduledTask, now: number): Promise<void> {
    const { scheduledTaskStore, missedRuns } = this.deps;
    // The user may have changed it while the tasks before it were handled.
    const task = await scheduledTaskStore.getTask(id);
    if (!task?.enabled || task.schedule.frequency === 'manual') return;
    // The machine's clock was put back, and the task would wait until the old time. Small corrections, which every clock
    // gets, must not repeat a run.
    if (task.lastHandledOccurrence === null || task.lastHandledOccurrence > now + MISSED_GRACE_MS) {
      return this.moveCursor(id, now, 'scheduled run cursor repair failed');
    }
    const due = nextOccurrence(task.schedule, task.lastHandledOccurrence);
    if (due === null || due > now) return;
    if (missedOccurrence(task, now, due) === null) return this.fireTask(task, due, now);
    const newest = nextOccurrence(task.schedule, now - MISSED_GRACE_MS - 1);
    if (newest !== null && newest <= now) return this.fireTask(task, newest, now);
    if (task.target.kind === 'chat') missedRuns.recordMissed(task, due);
    await this.moveCursor(id, now, 'cursor advance for a missed occurrence failed, will retry next tick');
  }

  private async moveCursor(taskId: string, now: number, failure: string): Promise<void> {
    await this.deps.scheduledTaskStore
      .markHandled(taskId, now)
      .catch((error: unknown) => log.error({ taskId }, failure, error));
  }

  // ---- Beginning a run

  /** Never fails. */
  async fireTask(task: ScheduledTask, occurrence: number, now: number): Promise<void> {
    const { scheduledTaskStore, missedRuns } = this.deps;
    const taskId = task.id;
    try {
      await scheduledTaskStore.markHandled(taskId, now);
    } catch (error) {
      return log.error({ taskId }, 'cursor advance failed, will retry next tick', error);
    }
    // The user may have changed it, or taken it away, while the cursor was written.
    const current = await scheduledTaskStore.getTask(taskId);
    if (!current?.enabled || current.target.kind !== 'chat') return;
    try {
      await this.startRun(current, occurrence);
      missedRuns.clearForTask(taskId);
    } catch (error) {
      log.error({ taskId }, 'run setup failed after the cursor advanced — occurrence skipped', error);
      missedRuns.recordMissed(current, occurrence);
    }
  }

  /** Whatever the task's schedule, which stays as it is. */
  async runTaskNow(taskId: string): Promise<{ sessionId: string }> {
    if (isAppQuitting()) throw new Error('The application is closing. Run the task when it is open again.');
    const task = await this.deps.scheduledTaskStore.getTask(taskId);
    if (!task) throw taskNotFound(taskId);
    if (task.target.kind !== 'chat') throw new UnsupportedTaskTargetError(taskId);
    followTimeZone();
    const { id } = await this.startRun(task, this.now());
    return { sessionId: id };
  }

  /** Completes once the run's session is stored; its turn goes on by itself. */
  private async startRun(task: ScheduledTask, when: number): Promise<Session> {
    const { sessionStore } = this.deps;
    const session = this.createRunSession(task, when);
    if (!(await sessionStore.save(session))) {
      sessionStore.evict(session.id);
      throw new Error('Could not persist the scheduled run session');
    }
    void this.sendRunInstructions(session, task);
    return session;
  }

  private createRunSession(task: ScheduledTask, when: number): Session {
    const { id: taskId, name: taskName, permissionMode, retentionDays } = task;
    return this.deps.sessionStore.create({
      scope: 'chat',
      permissionMode,
      model: resolveRunModel(task, this.deps.configManager),
      title: `${taskName} · ${formatRunTimestamp(when)}`,
      scheduledRun: {
        taskId,
        taskName,
        scheduledFor: when,
        expiresAt: retentionDays === null ? null : when + retentionDays * DAY_MS,
        replied: false,
        outcome: 'running',
      },
    });
  }

  private async sendRunInstructions({ id, model }: Session, task: ScheduledTask): Promise<void> {
    // What the quit has overtaken is settled at the next start.
    if (isAppQuitting()) return;
    const message = { text: task.instructions, attachments: [], echoUserMessage: true };
    const { permissionMode } = task;
    const context = { scope: 'chat', permissionMode, modelId: model, cwd: this.deps.homeDir() } as const;
    try {
      const outcome = await this.deps.messageSender.send(message, context, id);
      if (outcome === 'delivered') return;
      const reason = outcome === 'aborted' ? 'The run was aborted before it started' : 'The run could not start';
      await this.recordSetupFailure(id, task.name, reason);
    } catch (error) {
      log.error({ sessionId: id }, 'scheduled run send failed', error);
      await this.recordSetupFailure(id, task.name, errorMessage(error));
    }
  }

  // ---- How it ended

  private async recordSetupFailure(sessionId: string, taskName: string, reason: string): Promise<void> {
    if (isAppQuitting()) return;
    const { sessionStore, emit } = this.deps;
    await sessionStore.settleRun(sessionId, 'failed', reason);
    emit({ type: 'notify', level: 'error', message: `Scheduled run "${taskName}" failed to start: ${reason}` });
  }

  /** A turn of a run has ended; only the first one counts. */
  async turnSettled(sessionId: string, outcome: SettledRunOutcome): Promise<void> {
    if (isAppQuitting()) return;
    await this.deps.sessionStore.settleRun(sessionId, outcome);
  }

  /** Runs that an earlier process left open. Only for the start, when no run can be under way. Answers their number. */
  async sweepOrphanedRuns(): Promise<number> {
    const { sessionStore } = this.deps;
    const orphans = sessionStore.listMeta().filter(({ scheduledRun }) => scheduledRun?.outcome === 'running');
    for (const { id: sessionId } of orphans) {
      await sessionStore.settleRun(sessionId, 'failed', 'The app quit before the turn finished.');
      log.info({ sessionId }, 'settled orphaned scheduled run');
    }
    return orphans.length;
  }
}

/** The task's own model, or the one that a new chat would get now. */
export function resolveRunModel(
  { model }: Pick<ScheduledTask, 'model'>,
  configManager: ScheduledRunDeps['configManager'],
): string {
  if (model !== TASK_MODEL_DEFAULT) return model;
  return configManager.getConfig().preferences.chat?.defaultModel || CHAT_DEFAULT_MODEL_ID;
}
