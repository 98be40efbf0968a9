// Measures what the window shows in each frame, and when. This is the part of the measurements that runs in the page.
import type { Page } from 'playwright-core';

/**
 * `frames(look, take)` calls `look` in each frame after all code that changes the page. When the frame has been drawn,
 * it passes the result and the time (epoch milliseconds) to `take`. It stops when `take` returns true.
 */
const PROBE = `
globalThis.frames = (look, take) => new Promise((resolve) => {
  const element = document.body.appendChild(document.createElement('div'));
  element.style.cssText = 'position: fixed; width: 1px; height: 1px; contain: strict; visibility: hidden';
  const drawn = new MessageChannel();
  const seen = [];
  let done = false;
  // Resize observers run last before a frame is painted, so this element changes its size in every frame.
  const observer = new ResizeObserver(() => {
    seen.push(look());
    drawn.port2.postMessage(null);
  });
  drawn.port1.onmessage = () => {
    const now = performance.timeOrigin + performance.now();
    done ||= Boolean(take(seen.shift(), now));
    if (!done) return;
    observer.disconnect();
    element.remove();
    resolve();
  };
  const change = () => {
    if (done) return;
    element.style.width = element.style.width === '1px' ? '2px' : '1px';
    requestAnimationFrame(change);
  };
  observer.observe(element);
  requestAnimationFrame(change);
});
globalThis.epochOf = (event) => performance.timeOrigin + event.timeStamp;
globalThis.conversationText = () => document.querySelector('[aria-label="Conversation"]')?.textContent ?? '';
`;

export const installFrames = (page: Page): Promise<unknown> => page.evaluate(PROBE);

/** Returns a function that reads how long the page's thread has worked, without the time spent waiting. */
export async function threadTime(page: Page): Promise<() => Promise<number>> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  return async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1000;
  };
}

/** Starts a measurement in the page. Resolves when it is running, to a function that waits for the result. */
export async function observe<T>(page: Page, script: string): Promise<() => Promise<T>> {
  await page.evaluate(`void (globalThis.observed = (async () => { ${script} })())`);
  return () => page.evaluate<T>('observed');
}

/** Measures the time from the event that `act` causes to the end of the first frame in which `isShown` is true. */
export async function untilShown(
  page: Page,
  isShown: string,
  act: () => Promise<void>,
  event: 'click' | 'keydown' = 'click',
): Promise<number> {
  const shown = await observe<number>(
    page,
    `
    let beganAt, shownAt;
    addEventListener('${event}', (event) => (beganAt = epochOf(event)), { capture: true, once: true });
    await frames(() => ${isShown}, (isShown, now) => isShown && (shownAt = now));
    return shownAt - beganAt;
  `,
  );
  await act();
  return shown();
}
