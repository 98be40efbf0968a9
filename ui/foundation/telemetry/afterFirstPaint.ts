// Keeps what the user does not wait for out of the way of the first picture.

/** A window that nobody sees paints nothing. */
const PAINT_TIMEOUT_MS = 5_000;
const IDLE_TIMEOUT_MS = 2_000;

const painted = (): Promise<unknown> =>
  new Promise((resolve) => {
    new PerformanceObserver(resolve).observe({ type: 'paint', buffered: true });
    setTimeout(resolve, PAINT_TIMEOUT_MS);
  });

/** Ends when the page has shown something and has a moment to spare. */
export async function afterFirstPaint(): Promise<void> {
  await painted();
  await new Promise((resolve) => requestIdleCallback(resolve, { timeout: IDLE_TIMEOUT_MS }));
}
