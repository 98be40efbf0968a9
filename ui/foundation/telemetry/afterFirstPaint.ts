// Delays work that the user doesn't wait for until after the first paint.

/** Needed because a hidden window never paints. */
const PAINT_TIMEOUT_MS = 5_000;
const IDLE_TIMEOUT_MS = 2_000;

const painted = (): Promise<unknown> =>
  new Promise((resolve) => {
    new PerformanceObserver(resolve).observe({ type: 'paint', buffered: true });
    setTimeout(resolve, PAINT_TIMEOUT_MS);
  });

/** Resolves when the page has painted and is idle. */
export async function afterFirstPaint(): Promise<void> {
  await painted();
  await new Promise((resolve) => requestIdleCallback(resolve, { timeout: IDLE_TIMEOUT_MS }));
}
