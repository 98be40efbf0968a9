// Decides when a turn is over. The answer to a prompt doesn't end it: updates may still follow, so the turn ends once
// the answer is there and the stream has been quiet for a while.

/** Quiet time after the last update. */
export const IDLE_MS = 500;
/** Quiet time after an answer before which nothing was streamed. */
export const GRACE_MS = 500;
/** What an agent says this soon after a stop still belongs to what was stopped. Later it is new work. */
export const LATE_UPDATES_MS = 5000;

export class TurnCompleteTracker {
  private responseReceived = false;
  private updatesSettled = false;
  private lastUpdateAt: number | undefined;
  private disposed = false;
  private idleTimer: NodeJS.Timeout | undefined;
  private graceTimer: NodeJS.Timeout | undefined;
  private completionWaiter: (() => void) | undefined;
  private end: (() => void) | undefined;
  /** In place of an answer, which may never come once the session was closed. */
  readonly closed = new Promise<{ stopReason: 'cancelled' }>((resolve) => {
    this.end = () => resolve({ stopReason: 'cancelled' });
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
    // Called for every token: restarting a timer costs far less than making one.
    if (this.idleTimer) this.idleTimer.refresh();
    else this.idleTimer = setTimeout(this.settle, IDLE_MS);
  };

  waitForCompletion(): Promise<void> {
    if (this.disposed || (this.responseReceived && this.updatesSettled)) return Promise.resolve();
    return new Promise((resolve) => {
      this.completionWaiter = resolve;
    });
  }

  /** Gives the turn up; whoever waits for its end goes on at once. */
  dispose(): void {
    if (this.disposed) return;
    this.disposed = true;
    clearTimeout(this.idleTimer);
    clearTimeout(this.graceTimer);
    this.maybeResolve();
  }

  close(): void {
    this.dispose();
    this.end?.();
  }

  get wasDisposed(): boolean {
    return this.disposed;
  }

  maybeResolve(): void {
    if (!this.disposed && !(this.responseReceived && this.updatesSettled)) return;
    const release = this.completionWaiter;
    this.completionWaiter = undefined;
    release?.();
  }

  private readonly settle = (): void => {
    this.updatesSettled = true;
    this.maybeResolve();
  };
}
