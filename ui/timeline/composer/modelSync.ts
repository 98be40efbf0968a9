// Changes of a session's model on their way to the agent: they run in the order in which they were made, and a prompt
// that is submitted after one never overtakes it.
import { errorMessage } from '@/ui/foundation/errorMessage';
import { showToast } from '@/ui/foundation/toast';

export function createModelSyncQueue() {
  let end: Promise<unknown> = Promise.resolve();
  let latest = end;
  let running = 0;
  return {
    enqueue<T>(operation: () => Promise<T>, onError?: (error: unknown) => void): Promise<T> {
      running += 1;
      const run = end.then(operation);
      latest = run;
      end = run.catch((error: unknown) => onError?.(error)).then(() => (running -= 1));
      return run;
    },
    hasPending: () => running > 0,
    /** Waits for everything, also for what comes meanwhile, and fails when the change made last before the call did. */
    async wait(): Promise<void> {
      const awaited = latest;
      while (running > 0) await end;
      await awaited;
    },
  };
}

/** They outlive the composer: the user may leave the session and come back while a change is under way. */
const queues = new Map<string, ReturnType<typeof createModelSyncQueue>>();
const waitingSubmits = new Set<string>();

export function queueModelSync(sessionId: string, operation: () => Promise<unknown>): void {
  const queue = queues.get(sessionId) ?? createModelSyncQueue();
  queues.set(sessionId, queue);
  queue.enqueue(operation, (error) => showToast('error', errorMessage(error))).catch(() => {});
}

/**
 * At once when nothing is under way. Of several submits that would wait, the first does. After a failed change none runs:
 * the user has been told, and the text is still in the composer.
 */
export function runAfterModelSync(sessionId: string, submit: () => void): void {
  const queue = queues.get(sessionId);
  if (!queue?.hasPending()) return submit();
  if (waitingSubmits.has(sessionId)) return;
  waitingSubmits.add(sessionId);
  queue
    .wait()
    .then(submit, () => {})
    .finally(() => waitingSubmits.delete(sessionId));
}
