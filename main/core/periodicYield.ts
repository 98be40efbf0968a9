// Splits long work into short pieces, so that it doesn't block the event loop.
import { setImmediate as yieldToEventLoop } from 'node:timers/promises';

/** Short enough that the user doesn't notice a delay. */
const PIECE_MS = 8;

/** Returns a function to await between the steps of long work. It yields to the event loop every few milliseconds. */
export function periodicYield(): () => Promise<void> {
  let end = performance.now() + PIECE_MS;
  return async () => {
    if (performance.now() < end) return;
    await yieldToEventLoop();
    end = performance.now() + PIECE_MS;
  };
}
