// Conversations in the sidebar of the real window, and what of them a restart finds.
import { readdirSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, expect, it } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { type Application, launch } from './application';

const dir = useTempDir();
let app: Application | undefined;
afterEach(() => app?.quit());

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });
const tabs = (page: Page) => page.getByRole('navigation').getByRole('tab');
const history = (page: Page) => page.getByRole('list', { name: 'Saved sessions' }).getByRole('listitem');
const reply = (page: Page, prompt: string) => page.getByText(`You wrote: “${prompt}”.`);

async function begin(page: Page, prompt: string): Promise<void> {
  await page.getByRole('textbox', { name: 'New chat prompt input' }).fill(prompt);
  await page.keyboard.press('Enter');
  await reply(page, prompt).waitFor();
}

async function act(page: Page, chat: string, action: string): Promise<void> {
  await tabs(page).filter({ hasText: chat }).hover();
  await button(page, `${action} ${chat}`).click();
}

it('keeps names, pins, tabs and the open chat over a restart, and nothing of what was deleted', async () => {
  app = await launch({ dir: dir() });
  let { page } = app;
  for (const prompt of ['First', 'Second', 'Third', 'Fourth']) {
    if (prompt !== 'First') await button(page, 'New chat').click();
    await begin(page, prompt);
  }
  await act(page, 'First', 'Pin');
  await act(page, 'Second', 'Rename');
  await page.keyboard.type('Better name');
  await page.keyboard.press('Enter');
  await act(page, 'Third', 'Close');
  await expect.poll(() => tabs(page).allTextContents()).toEqual(['First', 'Fourth', 'Better name']);

  await button(page, 'Saved sessions').click();
  await history(page).filter({ hasText: 'Fourth' }).hover();
  await button(page, 'Delete Fourth').click();
  await expect.poll(() => tabs(page).allTextContents()).toEqual(['First', 'Better name']);
  await button(page, 'Open Third').click();
  await reply(page, 'Third').waitFor();
  await tabs(page).filter({ hasText: 'Better name' }).click();
  await reply(page, 'Second').waitFor();
  await app.quit();

  const sessions = path.join(app.dataDir, 'sessions');
  expect(readdirSync(sessions).filter((name) => name.endsWith('.json'))).toHaveLength(3);
  app = await launch({ dir: dir() });
  page = app.page;
  await reply(page, 'Second').waitFor();
  expect(await tabs(page).allTextContents()).toEqual(['First', 'Third', 'Better name']);
  expect(await page.getByRole('tab', { selected: true }).textContent()).toBe('Better name');
  await button(page, 'Saved sessions').click();
  await button(page, 'Open First').waitFor();
  expect(await history(page).allTextContents()).toEqual(['Third', 'Better name', 'First']);
});
