// Runs scheduled tasks: finds due occurrences, starts a chat for each, sends it the task's instructions and records the
// outcome. Each task has a cursor, `lastHandledOccurrence`: the time up to which its schedule has been handled. The
// cursor moves before a run is set up, so a run that fails to start isn't repeated, but counts as missed. While the
// application exits, no run starts and no outcome is recorded; the next startup settles interrupted runs.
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

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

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

/**
 * Makes Node.js detect the system's time zone again, because the user may have travelled. Node.js only does so when the
 * variable `TZ` is set or deleted.
 */
function refreshTimeZone(): void {
  if (process.env['TZ'] === undefined) delete process.env['TZ'];
}

export class ScheduledRunService {
  private fireInFlight = false;
  private rerunRequested = false;
  private readonly now: () => number;

  constructor(private readonly deps: ScheduledRunDeps) {
    this.now = deps.now ?? Date.now;
  }

  // ---- Due tasks

  /** Checks all tasks once. Any number of calls during a check leads to exactly one more check. */
  async fireDueTasks(): Promise<void> {
    if (this.fireInFlight) {
      this.rerunRequested = true;
      return;
    }
    this.fireInFlight = true;
    try {
      refreshTimeZone();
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

  /** Starts at most one run or records one missed run, never both. */
  private async handleDueTask({ id }: ScheduledTask, now: number): Promise<void> {
    const { scheduledTaskStore, missedRuns } = this.deps;
    // The user may have changed the task while the tasks before it were handled.
    const task = await scheduledTaskStore.getTask(id);
    if (!task?.enabled || task.schedule.frequency === 'manual') return;
    if (task.lastHandledOccurrence === null || this.isCursorWrong(task, task.lastHandledOccurrence, now)) {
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

  /**
   * If the machine's clock was set back, the cursor is in the future, and the task pauses until the clock reaches it.
   * That prevents a second run for the same time. But if there was no run, or the pause would be long, the cursor is
   * wrong.
   */
  private isCursorWrong({ id, schedule }: ScheduledTask, cursor: number, now: number): boolean {
    const pause = cursor - now;
    if (pause <= MISSED_GRACE_MS) return false;
    if (pause > (schedule.frequency === 'hourly' ? HOUR_MS : DAY_MS / 2)) return true;
    const runs = this.deps.sessionStore.listMeta().map(({ scheduledRun }) => scheduledRun);
    return !runs.some((run) => run?.taskId === id && run.scheduledFor > now);
  }

  private async moveCursor(taskId: string, now: number, failure: string): Promise<void> {
    await this.deps.scheduledTaskStore
      .markHandled(taskId, now)
      .catch((error: unknown) => log.error({ taskId }, failure, error));
  }

  // ---- Starting a run

  /** Never throws. */
  async fireTask(task: ScheduledTask, occurrence: number, now: number): Promise<void> {
    const { scheduledTaskStore, missedRuns } = this.deps;
    const taskId = task.id;
    try {
      await scheduledTaskStore.markHandled(taskId, now);
    } catch (error) {
      return log.error({ taskId }, 'cursor advance failed, will retry next tick', error);
    }
    // The user may have changed or deleted the task while the cursor was written.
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

  /** Runs the task immediately, without changing its schedule. */
  async runTaskNow(taskId: string): Promise<{ sessionId: string }> {
    if (isAppQuitting()) throw new Error('The application is closing. Open it again to run the task.');
    const task = await this.deps.scheduledTaskStore.getTask(taskId);
    if (!task) throw taskNotFound(taskId);
    if (task.target.kind !== 'chat') throw new UnsupportedTaskTargetError(taskId);
    refreshTimeZone();
    const { id } = await this.startRun(task, this.now());
    return { sessionId: id };
  }

  /** Resolves once the run's session is stored. Its turn continues in the background. */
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
    // Runs that the exit interrupts are settled at the next startup.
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

  // ---- Outcome

  private async recordSetupFailure(sessionId: string, taskName: string, reason: string): Promise<void> {
    if (isAppQuitting()) return;
    const { sessionStore, emit } = this.deps;
    await sessionStore.settleRun(sessionId, 'failed', reason);
    emit({ type: 'notify', level: 'error', message: `Scheduled run "${taskName}" failed to start: ${reason}` });
  }

  /** Called when a turn of a run has ended. Only the first turn counts. */
  async turnSettled(sessionId: string, outcome: SettledRunOutcome): Promise<void> {
    if (isAppQuitting()) return;
    await this.deps.sessionStore.settleRun(sessionId, outcome);
  }

  /**
   * Settles the runs that an earlier process left open, and returns their number. Only call this at startup, when no
   * run can be in progress.
   */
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

/** The task's own model, or the current default model of new chats. */
export function resolveRunModel(
  { model }: Pick<ScheduledTask, 'model'>,
  configManager: ScheduledRunDeps['configManager'],
): string {
  if (model !== TASK_MODEL_DEFAULT) return model;
  return configManager.getConfig().preferences.chat?.defaultModel || CHAT_DEFAULT_MODEL_ID;
}
