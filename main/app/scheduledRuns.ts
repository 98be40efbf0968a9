// Connects the services that run scheduled tasks with the rest of the application.
import os from 'node:os';
import { createLogger } from '@/main/core/logging';
import { ScheduledRunTicker, WakeWatcher } from '@/main/scheduled/dueChecks';
import { MissedRunsTracker } from '@/main/scheduled/missedRuns';
import { type ScheduledRunDeps, ScheduledRunService } from '@/main/scheduled/scheduledRunService';
import type { SettledRunOutcome } from '@/shared/types/session';
import type { Power } from '@/shell/contract';

const log = createLogger('scheduledRuns');

interface ScheduledRunStackDeps extends Omit<ScheduledRunDeps, 'missedRuns' | 'homeDir' | 'now'> {
  power: Power;
}

export function wireScheduledRunStack({ power, ...deps }: ScheduledRunStackDeps) {
  const { scheduledTaskStore, emit } = deps;
  const missedRunsTracker: MissedRunsTracker = new MissedRunsTracker({
    listTasks: () => scheduledTaskStore.listTasks(),
    markHandled: (taskId, until) => scheduledTaskStore.markHandled(taskId, until),
    runNow: (taskId) => scheduledRunService.runTaskNow(taskId),
    now: Date.now,
    emit,
  });
  const scheduledRunService = new ScheduledRunService({ ...deps, missedRuns: missedRunsTracker, homeDir: os.homedir });
  const fireDueTasks = () => scheduledRunService.fireDueTasks();
  const scheduledRunTicker = new ScheduledRunTicker(fireDueTasks, (gapMs) =>
    log.info(`scheduled runs: ${gapMs} ms tick gap (likely sleep without resume); due-check rides the tick`),
  );
  const checkNow = (failure: string) => void fireDueTasks().catch((error: unknown) => log.error(failure, error));
  const wakeWatcher = new WakeWatcher(power, () => checkNow('scheduled runs: wake due-check failed'));
  return {
    scheduledRunService,
    missedRunsTracker,
    scheduledRunTicker,
    wakeWatcher,
    /** Starts running tasks automatically, beginning with those that became due while the application was closed. */
    startScheduledRuns(): void {
      scheduledRunTicker.start();
      wakeWatcher.start();
      checkNow('scheduled runs: launch due-check failed');
    },
    /** Called by the message sender, which doesn't wait for the result, so errors are only logged. */
    runTurnSettled(sessionId: string, outcome: SettledRunOutcome): void {
      scheduledRunService
        .turnSettled(sessionId, outcome)
        .catch((error: unknown) => log.error({ sessionId }, 'scheduled run: settle record failed', error));
    },
  };
}
