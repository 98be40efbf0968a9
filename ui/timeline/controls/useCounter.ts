// A steady beat for what shows the passing of time.
import { useEffect, useState } from 'react';

/** The beat of a clock that shows seconds. */
export const TICK_INTERVAL_MS = 1000;

/** Counts up at an interval while the component is there. */
export function useCounter(intervalMs: number, start: () => number = () => 0): number {
  const [count, setCount] = useState(start);
  useEffect(() => {
    const timer = setInterval(() => setCount((before) => before + 1), intervalMs);
    return () => clearInterval(timer);
  }, [intervalMs]);
  return count;
}
