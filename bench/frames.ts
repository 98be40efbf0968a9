// What the window shows and since when, frame by frame: the page's half of the measurements.
import type { Page } from 'playwright-core';

/**
 * `frames(look, take)` looks at the page in each frame once all that changes it has run, and hands over what it saw when
 * the frame is drawn, with the time (epoch milliseconds); until `take` answers true.
 */
const PROBE = `
globalThis.frames = (look, take) => new Promise((resolve) => {
  const element = document.body.appendChild(document.createElement('div'));
  element.style.cssText = 'position: fixed; width: 1px; height: 1px; contain: strict; visibility: hidden';
  const drawn = new MessageChannel();
  const seen = [];
  let done = false;
  // Observers of sizes run last before a frame is painted, and this element has a new size in each.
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

/** Gives the milliseconds that the page's thread has worked so far; waiting for a busy machine does not count. */
export async function threadTime(page: Page): Promise<() => Promise<number>> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  return async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1000;
  };
}

/** Begins a measurement in the page; when this settles it is under way. The answer gives its result. */
export async function observe<T>(page: Page, script: string): Promise<() => Promise<T>> {
  await page.evaluate(`void (globalThis.observed = (async () => { ${script} })())`);
  return () => page.evaluate<T>('observed');
}

/** From the click, or another event that `act` leads to, to the end of the first frame in which `isShown` holds. */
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
