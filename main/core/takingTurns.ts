// Long work on the event loop, done in short pieces.
import { setImmediate as nextTurnOfLoop } from 'node:timers/promises';

/** Short enough for nobody to notice that something else waited. */
const PIECE_MS = 8;

/** To be awaited between the steps of a long piece of work: now and then it lets everything else have its turn. */
export function takingTurns(): () => Promise<void> {
  let end = performance.now() + PIECE_MS;
  return async () => {
    if (performance.now() < end) return;
    await nextTurnOfLoop();
    end = performance.now() + PIECE_MS;
  };
}
