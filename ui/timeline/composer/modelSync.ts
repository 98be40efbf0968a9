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

/** The agent may first have to start and load the conversation. */
const CHANGE_TIMEOUT_MS = 30_000;

const TOO_LATE = 'The agent did not confirm the new model in time. Try again, or choose another model.';

/** Kept outside the composer, because the user may leave the session and come back while a change is under way. */
const queues = new Map<string, ReturnType<typeof createModelSyncQueue>>();
const stops = new Map<string, () => void>();

/** If the agent doesn't answer, the change fails, so that it can't hold back prompts forever. */
export function queueModelSync(sessionId: string, operation: () => Promise<unknown>): void {
  const queue = queues.get(sessionId) ?? createModelSyncQueue();
  queues.set(sessionId, queue);
  const inTime = () =>
    new Promise((resolve, reject) => {
      setTimeout(() => reject(new Error(TOO_LATE)), CHANGE_TIMEOUT_MS);
      operation().then(resolve, reject);
    });
  queue.enqueue(inTime, (error) => showToast('error', errorMessage(error))).catch(() => {});
}

/**
 * Submits immediately if no change is under way. Returns undefined without submitting anything if the change fails,
 * which the user has been told, or if the user stops the prompt during the wait.
 */
export async function runAfterModelSync<T>(sessionId: string, submit: () => Promise<T>): Promise<T | undefined> {
  const queue = queues.get(sessionId);
  if (queue?.hasPending()) {
    const isStopped = new Promise<false>((resolve) => stops.set(sessionId, () => resolve(false)));
    const isChanged = queue.wait().then(
      () => true,
      () => false,
    );
    if (!(await Promise.race([isChanged, isStopped]))) return undefined;
  }
  return submit();
}

/** Call this when the user stops the session. */
export const stopWaitingForModel = (sessionId: string): void => stops.get(sessionId)?.();
