// What a person does and sees in the panel beside a code session's conversation, for tests that drive the real window.
import type { Page } from 'playwright-core';
import { button } from './conversation';

/** The tab of the work panel that is in front. */
export const pane = (page: Page) => page.locator('[role=tabpanel]:not([inert])');
/** The lines of a file that are in sight, or of the new sides of all diffs. The code editor's blanks do not break. */
export const shownLines = async (page: Page) => {
  const lines = await pane(page).locator(':not(.original) > .monaco-editor .view-line').allTextContents();
  return lines.map((line) => line.replaceAll('\u00a0', ' '));
};
export const workTabs = (page: Page) =>
  page.locator('[role=tab][title]').evaluateAll((tabs) => tabs.map((tab) => tab.getAttribute('title')));

/** Takes the focus by itself. */
export async function openTerminal(page: Page): Promise<void> {
  await button(page, 'Open new tab').click();
  await page.getByRole('menuitem', { name: 'Terminal' }).click();
  await page.getByRole('textbox', { name: 'Terminal input' }).and(page.locator(':focus')).waitFor();
}

/** All that the terminal in front still holds, of which the page draws only a part. */
export const terminalLines = (page: Page) =>
  page.evaluate(() => {
    const { active } = [...globalThis.__terminals!.values()].at(-1)!.buffer;
    return Array.from({ length: active.length }, (_, row) => active.getLine(row)!.translateToString(true));
  });
