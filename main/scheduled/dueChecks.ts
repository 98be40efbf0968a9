// Triggers the check for due tasks: at regular intervals, and when the machine wakes up.
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import type { Power } from '@/shell/contract';
import { MISSED_GRACE_MS } from './missedRuns';

const log = createLogger('scheduledRunTicker');

const SCHEDULED_TICK_INTERVAL_MS = 30_000;
/** If two ticks are further apart than this, the machine was asleep in between. */
const SCHEDULED_WAKE_GAP_MS = MISSED_GRACE_MS;

export class ScheduledRunTicker {
  private timer: NodeJS.Timeout | undefined;
  private disposed = false;
  private tickInFlight = false;
  private lastTickAt: number | undefined;

  constructor(
    private readonly fireDueTasks: () => Promise<void>,
    private readonly onGapDetected: (gapMs: number) => void = () => {},
  ) {}

  start(): void {
    if (this.disposed || this.timer) return;
    this.timer = setInterval(() => this.tick(), SCHEDULED_TICK_INTERVAL_MS).unref();
    log.info('scheduled task tick timer armed');
  }

  tick(): void {
    const now = Date.now();
    const gap = now - (this.lastTickAt ?? now);
    this.lastTickAt = now;
    if (gap > SCHEDULED_WAKE_GAP_MS) this.onGapDetected(gap);
    if (this.tickInFlight) return log.info('scheduled task tick skipped: fire in flight');
    this.tickInFlight = true;
    this.fireDueTasks()
      .catch((error: unknown) => log.error('scheduled task fire failed:', loggedMessage(error)))
      .finally(() => (this.tickInFlight = false));
  }

  dispose(): void {
    this.disposed = true;
    clearInterval(this.timer);
    this.timer = undefined;
    this.lastTickAt = undefined;
  }
}

export class WakeWatcher {
  private unsubscribe: (() => void) | undefined;

  constructor(
    private readonly source: Power,
    private readonly onWake: () => void,
  ) {}

  start(): void {
    this.unsubscribe ??= this.source.on('resume', this.onWake);
  }

  dispose(): void {
    this.unsubscribe?.();
    this.unsubscribe = undefined;
  }
}
