// Queues that run asynchronous work one at a time for each key, in the order in which it was asked for.

export class KeyedQueue {
  /** The end of each key's chain; a key is here only while it has work. */
  private readonly queues = new Map<string, Promise<void>>();

  /**
   * The caller gets the task's own result or error; a failed task delays nobody. A task must not wait for another one
   * of its own key: it would wait for itself.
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

  /** Resolves once no work is left, whatever came of it. */
  async idle(): Promise<void> {
    while (this.queues.size > 0) await Promise.all(this.queues.values());
  }
}

const writeQueues = new Set<KeyedWriteQueue>();

/** For work that has to reach the disk: the application does not exit before it is done. */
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
