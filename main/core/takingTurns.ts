// Splits long work into short pieces, so that it doesn't block the event loop.
import { setImmediate as nextTurnOfLoop } from 'node:timers/promises';

/** Short enough that the user doesn't notice a delay. */
const PIECE_MS = 8;

/** Returns a function to await between the steps of long work. It yields to the event loop every few milliseconds. */
export function takingTurns(): () => Promise<void> {
  let end = performance.now() + PIECE_MS;
  return async () => {
    if (performance.now() < end) return;
    await nextTurnOfLoop();
    end = performance.now() + PIECE_MS;
  };
}
