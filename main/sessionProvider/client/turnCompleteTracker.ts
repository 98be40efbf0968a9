// Decides when a turn is over. Updates may still follow the response to a prompt, so the turn ends when the response
// has arrived and the stream has been quiet for a while.
import type { PromptResponse } from '@agentclientprotocol/sdk';

/** How long the stream must be quiet after the last update. */
export const IDLE_MS = 500;
/** How long the stream must be quiet after the response if nothing was streamed before it. */
export const GRACE_MS = 500;
/** Updates that arrive this soon after a stop still belong to the stopped turn. Later ones are new work. */
export const LATE_UPDATES_MS = 5000;

export class TurnCompleteTracker {
  private responseReceived = false;
  private updatesSettled = false;
  private lastUpdateAt: number | undefined;
  private disposed = false;
  private idleTimer: NodeJS.Timeout | undefined;
  private graceTimer: NodeJS.Timeout | undefined;
  private complete = () => {};
  private readonly completion = new Promise<void>((resolve) => (this.complete = resolve));
  /** Replaces the agent's response, which may never arrive. */
  end!: (outcome: PromptResponse | Error) => void;
  /** Settled by `end`. */
  readonly ended = new Promise<PromptResponse>((resolve, reject) => {
    this.end = (outcome) => (outcome instanceof Error ? reject(outcome) : resolve(outcome));
  });

  markResponseReceived(): void {
    if (this.disposed) return;
    this.responseReceived = true;
    if (this.lastUpdateAt === undefined) this.graceTimer = setTimeout(this.settle, GRACE_MS);
    this.maybeResolve();
  }

  readonly markUpdatesActive = (): void => {
    if (this.disposed) return;
    this.lastUpdateAt = Date.now();
    this.updatesSettled = false;
    clearTimeout(this.graceTimer);
    // This runs for every token, and refreshing a timer is far cheaper than creating one.
    if (this.idleTimer) this.idleTimer.refresh();
    else this.idleTimer = setTimeout(this.settle, IDLE_MS);
  };

  waitForCompletion(): Promise<void> {
    return this.completion;
  }

  /** Abandons the turn: the code that waits for its end continues immediately. */
  dispose(): void {
    if (this.disposed) return;
    this.disposed = true;
    clearTimeout(this.idleTimer);
    clearTimeout(this.graceTimer);
    this.maybeResolve();
  }

  close(): void {
    this.dispose();
    this.end({ stopReason: 'cancelled' });
  }

  get hasUpdates(): boolean {
    return this.lastUpdateAt !== undefined;
  }

  get wasDisposed(): boolean {
    return this.disposed;
  }

  maybeResolve(): void {
    if (this.disposed || (this.responseReceived && this.updatesSettled)) this.complete();
  }

  private readonly settle = (): void => {
    this.updatesSettled = true;
    this.maybeResolve();
  };
}
