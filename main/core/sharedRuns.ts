// Runs slow work once for all callers that request it at the same time.
import { KeyedQueue } from './keyedWriteQueue';

export class SharedRuns<T> {
  private readonly running = new Map<string, Promise<T>>();

  /** Joins the current run for this key, or starts one. */
  join(key: string, begin: () => Promise<T>): Promise<T> {
    const run = this.running.get(key) ?? begin().finally(() => this.running.delete(key));
    this.running.set(key, run);
    return run;
  }

  has(key: string): boolean {
    return this.running.has(key);
  }
}

/**
 * For results that must not be older than the request. A run that has already started may have read outdated data, so
 * no caller joins it. All requests that arrive while it runs share the next one.
 */
export class FreshRuns<T> {
  private readonly queue = new KeyedQueue();
  /** Runs that have not started yet. */
  private readonly waiting = new Map<string, Promise<T>>();

  join(key: string, begin: () => Promise<T>): Promise<T> {
    const known = this.waiting.get(key);
    if (known) return known;
    const next = this.queue.enqueue(key, () => {
      this.waiting.delete(key);
      return begin();
    });
    this.waiting.set(key, next);
    return next;
  }
}
