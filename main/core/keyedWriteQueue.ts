// Queues that run asynchronous tasks one at a time for each key, in the order of the calls.

export class KeyedQueue {
  /** The end of each key's chain. A key is only in the map while it has tasks. */
  private readonly queues = new Map<string, Promise<void>>();

  /**
   * Returns the task's own result or error. A failed task doesn't affect the next ones. A task must not wait for
   * another one with the same key, which would be a deadlock.
   */
  enqueue<T>(key: string, task: () => T | Promise<T>): Promise<T> {
    const result = (this.queues.get(key) ?? Promise.resolve()).then(task);
    const settled = () => {
      if (this.queues.get(key) === tail) this.queues.delete(key);
    };
    const tail: Promise<void> = result.then(settled, settled);
    this.queues.set(key, tail);
    return result;
  }

  /** Resolves once no tasks are left, even if some of them failed. */
  async idle(): Promise<void> {
    while (this.queues.size > 0) await Promise.all(this.queues.values());
  }
}

const writeQueues = new Set<KeyedWriteQueue>();

/** For work that must reach the disk: the application waits for it on exit. */
export class KeyedWriteQueue extends KeyedQueue {
  constructor() {
    super();
    writeQueues.add(this);
  }
}

/** Resolves once every write queue is idle. */
export async function whenAllWritten(): Promise<void> {
  await Promise.all([...writeQueues].map((queue) => queue.idle()));
}
