// Retry delays that double with every failed attempt.

export interface BackoffLadder {
  /** Returns the current delay. The next one is twice as long, up to the limit. */
  next(): number;
  reset(): void;
}

export function backoffLadder(baseMs: number, maxMs: number): BackoffLadder {
  const start = Math.min(baseMs, maxMs);
  let delay = start;
  return {
    next() {
      const current = delay;
      delay = Math.min(delay * 2, maxMs);
      return current;
    },
    reset() {
      delay = start;
    },
  };
}
