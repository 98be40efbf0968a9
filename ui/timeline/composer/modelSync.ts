// Sends changes of a session's model to the agent in the order in which the user made them. A prompt that is submitted
// after a change never overtakes it.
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
    /**
     * Waits for all changes, including those made during the wait. Rejects if the latest change before the call fails.
     */
    async wait(): Promise<void> {
      const awaited = latest;
      while (running > 0) await end;
      await awaited;
    },
  };
}

/** Kept outside the composer, because the user may leave the session and come back while a change is under way. */
const queues = new Map<string, ReturnType<typeof createModelSyncQueue>>();
const waitingSubmits = new Set<string>();

export function queueModelSync(sessionId: string, operation: () => Promise<unknown>): void {
  const queue = queues.get(sessionId) ?? createModelSyncQueue();
  queues.set(sessionId, queue);
  queue.enqueue(operation, (error) => showToast('error', errorMessage(error))).catch(() => {});
}

/**
 * Submits immediately if no change is under way. If several submits would have to wait, only the first one does. If a
 * change fails, nothing is submitted: the user has seen the error, and the text is still in the composer.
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
