// One timer for all relative times on the page ("5m ago").

const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

/** Calls the listener once a minute until the returned function is called. */
export function everyMinute(listener: () => void): () => void {
  if (listeners.size === 0) timer = setInterval(() => listeners.forEach((listen) => listen()), 60_000);
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
    if (listeners.size === 0) clearInterval(timer);
  };
}
