// Measures how quickly the settings appear with their values.
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { Measurement } from './measurement';
import { withNewApplication } from './windows';

const OPENINGS = 13;
const SETTINGS_BUTTON = '[aria-label="Open settings"]';
/** In a build that can't send feedback, this dialog contains only a few words. */
const SMALL_DIALOG_BUTTON = '[aria-label="Send feedback"]';

/** Returns the time from the click to the end of the first frame that contains `shown`, for each opening. */
async function timeOpenings(page: Page, button: string, shown: string): Promise<number[]> {
  const times: number[] = [];
  for (let count = 0; count < OPENINGS; count++) {
    await delay(150);
    times.push(
      await page.evaluate<number>(`new Promise((resolve) => {
        const end = () => resolve(performance.now() - start);
        new MutationObserver((_, observer) => {
          if (!document.querySelector('${shown}')) return;
          observer.disconnect();
          requestAnimationFrame(() => scheduler.postTask(end, { priority: 'user-blocking' }));
        }).observe(document.body, { subtree: true, childList: true, attributes: true });
        const start = performance.now();
        document.querySelector('${button}').click();
      })`),
    );
    await page.keyboard.press('Escape');
    await page.getByRole('dialog').waitFor({ state: 'detached' });
  }
  return times;
}

export function benchSettings(): Promise<Measurement> {
  return withNewApplication(async ({ page }) => {
    // Wait for the background work after startup.
    await delay(2000);
    // The settings are loaded when the pointer reaches the button.
    await page.locator(SETTINGS_BUTTON).dispatchEvent('pointerover');
    const settings = await timeOpenings(page, SETTINGS_BUTTON, '[name="settings-default-mode"]:checked:enabled');
    const small = await timeOpenings(page, SMALL_DIALOG_BUTTON, '[role="dialog"]');

    return {
      name: `opening the settings, best of ${OPENINGS}`,
      unit: 'ms',
      value: Math.min(...settings),
      base: Math.min(...small),
      aim: { ratio: 2.5 },
      note: `the first: ${settings[0]?.toFixed(0)} ms against ${small[0]?.toFixed(0)} ms`,
    };
  });
}
