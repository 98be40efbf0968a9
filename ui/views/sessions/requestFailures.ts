// Reports the outcome of requests whose replies aren't needed, because an event from the main process updates the lists.
import { errorMessage, loggableError } from '@/ui/foundation/errorMessage';
import { announce } from '@/ui/foundation/kit/StatusRegion';
import { showToast } from '@/ui/foundation/toast';

export function logFailure(name: string, request: Promise<unknown>): void {
  request.catch((error: unknown) => console.error(`[sessions] ${name} failed:`, loggableError(error)));
}

/** Also logs the failure. Without the message, the user wouldn't know why a change in a list had no effect. */
export const showFailure = (name: string, request: Promise<unknown>): void =>
  logFailure(
    name,
    request.catch((error: unknown) => {
      showToast('error', errorMessage(error));
      throw error;
    }),
  );

/** For a button that disappears with its row. `done` is announced, because a screen reader would say nothing. */
export const showOutcome = (name: string, done: string, request: Promise<unknown>): void =>
  showFailure(
    name,
    request.then(() => announce(done)),
  );
