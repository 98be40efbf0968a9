// The actions of a user in the panel beside a code session's conversation, and what the panel shows, for tests that
// drive the real window.
import type { Page } from 'playwright-core';
import { button } from './conversation';

/** The active tab of the work panel. */
export const pane = (page: Page) => page.locator('[role=tabpanel]:not([inert])');
/** Returns the visible lines of a file, or of the new sides of all diffs. The code editor uses non-breaking spaces. */
export const shownLines = async (page: Page) => {
  const lines = await pane(page).locator(':not(.original) > .monaco-editor .view-line').allTextContents();
  return lines.map((line) => line.replaceAll('\u00a0', ' '));
};
export const workTabs = (page: Page) =>
  page.locator('[role=tab][title]').evaluateAll((tabs) => tabs.map((tab) => tab.getAttribute('title')));

/** Waits until the terminal has the focus. */
export async function openTerminal(page: Page): Promise<void> {
  await button(page, 'Open new tab').click();
  await page.getByRole('menuitem', { name: 'Terminal' }).click();
  await page.getByRole('textbox', { name: 'Terminal input' }).and(page.locator(':focus')).waitFor();
}

/** Returns all lines in the buffer of the active terminal. The page draws only some of them. */
export const terminalLines = (page: Page) =>
  page.evaluate(() => {
    const { active } = [...globalThis.__terminals!.values()].at(-1)!.buffer;
    return Array.from({ length: active.length }, (_, row) => active.getLine(row)!.translateToString(true));
  });
