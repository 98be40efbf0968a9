// Work that takes its time is done once for all who ask for it meanwhile.
import { KeyedQueue } from './keyedWriteQueue';

export class SharedRuns<T> {
  private readonly running = new Map<string, Promise<T>>();

  /** Joins the run of this key, or begins it. */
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
 * For answers that must not be older than the question: a run that has begun may have read what has changed since, so
 * nobody joins it. All who ask while it goes on share the next one.
 */
export class FreshRuns<T> {
  private readonly queue = new KeyedQueue();
  /** Those that have not begun. */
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
