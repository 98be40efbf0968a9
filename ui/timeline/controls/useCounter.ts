// A counter that goes up at a fixed interval, for clocks and animations.
import { useEffect, useState } from 'react';

/** The interval of a clock that shows seconds. */
export const TICK_INTERVAL_MS = 1000;

/** Counts up while the component is mounted. */
export function useCounter(intervalMs: number, start: () => number = () => 0): number {
  const [count, setCount] = useState(start);
  useEffect(() => {
    const timer = setInterval(() => setCount((before) => before + 1), intervalMs);
    return () => clearInterval(timer);
  }, [intervalMs]);
  return count;
}
