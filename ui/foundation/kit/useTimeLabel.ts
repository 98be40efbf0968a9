// Keeps text up to date that depends on the current time ("5m ago"). All of it shares one timer.
import { useSyncExternalStore } from 'react';

const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

/** Calls the listener once a minute until the returned function is called. */
function everyMinute(listener: () => void): () => void {
  if (listeners.size === 0) timer = setInterval(() => listeners.forEach((listen) => listen()), 60_000);
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
    if (listeners.size === 0) clearInterval(timer);
  };
}

/** Returns the label for the current time. The component renders again when the label changes. */
export const useTimeLabel = <Label extends string | undefined>(labelAt: (now: number) => Label): Label =>
  useSyncExternalStore(everyMinute, () => labelAt(Date.now()));
