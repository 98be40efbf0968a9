// Controls the real window with the keyboard alone.
import type { Locator } from 'playwright-core';
import { expect } from 'vitest';

export const hasFocus = (target: Locator) => target.evaluate((element) => element.matches(':focus'));

/** Moves the focus to the target with the Tab key, and presses Enter. */
export async function activate(target: Locator): Promise<void> {
  const { keyboard } = target.page();
  await expect.poll(() => target.isEnabled()).toBe(true);
  for (let step = 0; !(await hasFocus(target)); step++) {
    if (step > 40) throw new Error(`The keyboard does not reach ${String(target)}.`);
    await keyboard.press('Tab');
  }
  await keyboard.press('Enter');
}
