// Tests the settings in the real window, including the file and their effect on new chats.
import { readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import type { DesktopConfig } from '@/shared/types/config';
import type { Application } from './application';
import { button, promptField, send, turnEnded, useChats } from './conversation';
import { activate, hasFocus } from './keyboard';

const chats = useChats();

const configFile = ({ dataDir }: Application) => path.join(dataDir, 'config.json');
const storedConfig = (app: Application) => JSON.parse(readFileSync(configFile(app), 'utf8')) as DesktopConfig;
const screen = (page: Page) => page.getByTestId('settings');
const box = (page: Page, name: string) => page.getByRole('checkbox', { name });

/** Opens a drop-down list and selects an option by its first letter, or the last one with the End key. */
async function choose(page: Page, select: string, key: string, option: string): Promise<void> {
  const field = screen(page).getByRole('button', { name: select, exact: true });
  await activate(field);
  await expect.poll(() => hasFocus(page.getByRole('menuitem').first())).toBe(true);
  await page.keyboard.press(key);
  await expect.poll(() => hasFocus(page.getByRole('menuitem', { name: option }))).toBe(true);
  await page.keyboard.press('Enter');
  await expect.poll(() => hasFocus(field)).toBe(true);
}

async function close(page: Page): Promise<void> {
  // A menu that has just closed still handles Escape until the next frame.
  await page.evaluate('new Promise((resolve) => requestIdleCallback(() => resolve()))');
  await page.keyboard.press('Escape');
  await screen(page).waitFor({ state: 'detached' });
}

it('applies settings saved by keyboard to new chats, even after a restart, and discards others on Escape', async () => {
  const app = await chats.start();
  const { page } = app;
  await activate(button(page, 'Open settings'));
  await choose(page, 'Prompting while streaming', 'End', 'Enter to steer');
  await activate(button(page, 'Chat'));
  await choose(page, 'Model', 'h', 'Heron 3 Large');
  await choose(page, 'Permission mode', 'p', 'Plan');
  await activate(button(page, 'Account'));
  await button(page, 'Log out').waitFor();
  expect(await button(page, 'Save').count()).toBe(0);
  await activate(button(page, 'Chat'));
  await activate(button(page, 'Save'));
  await button(page, 'Save').waitFor({ state: 'detached' });

  await choose(page, 'Model', 'w', 'Wren 1 Mini');
  await close(page);
  await activate(button(page, 'Open settings'));
  await expect.poll(() => button(page, 'Model').textContent()).toBe('Heron 3 Large');
  // Pressing Escape once is enough on any section.
  await page.keyboard.press('Tab');
  await close(page);

  async function expectDefaults(page: Page): Promise<void> {
    await page.getByRole('button').filter({ hasText: 'Heron 3 Large' }).waitFor();
    await send(page, '/script state');
    await page.getByText(/"model": "[^"]*heron[^"]*",\s+"mode": "plan"/).waitFor();
    await turnEnded(page);
    await send(page, '/script hang');
    await promptField(page).fill('and then');
    await page.getByText('Enter to steer').waitFor();
  }
  await expectDefaults(page);
  await app.quit();
  const restarted = await chats.start();
  await button(restarted.page, 'New chat').click();
  await restarted.page.getByRole('textbox', { name: 'New chat prompt input' }).waitFor();
  await expectDefaults(restarted.page);
});

it('keeps changes that were made to the file by hand, and loses nothing if a write fails', async () => {
  const app = await chats.start();
  const { page } = app;
  await button(page, 'Open settings').click();
  await button(page, 'Chat').click();
  await choose(page, 'Model', 'h', 'Heron 3 Large');

  const byHand = { analytics: { deviceId: 'by-hand' }, code: { defaultModel: 'by/hand' }, unknown: { kept: true } };
  const edited = { ...storedConfig(app), vexel: { env: { BY_HAND: '1', PORT: 80 } }, preferences: byHand };
  writeFileSync(configFile(app), JSON.stringify(edited));
  await activate(button(page, 'Save'));
  await button(page, 'Save').waitFor({ state: 'detached' });
  const saved = storedConfig(app);
  expect(saved).toMatchObject({
    vexel: { env: { BY_HAND: '1', PORT: 80 } },
    preferences: { ...byHand, chat: { defaultModel: expect.stringContaining('heron') } },
  });

  // Make writing fail. Permissions wouldn't stop every user, so the name is too long for the temporary file.
  const unwritable = path.join(app.dataDir, 'x'.repeat(255));
  writeFileSync(unwritable, JSON.stringify(saved));
  symlinkSync(unwritable, `${unwritable.slice(0, -10)}.link`);
  renameSync(`${unwritable.slice(0, -10)}.link`, configFile(app));
  const errors = page.getByTestId('notify-toast');
  await choose(page, 'Model', 'w', 'Wren 1 Mini');
  await button(page, 'Save').click();
  await errors.getByText('The change was not saved.').waitFor();
  await errors.getByRole('button', { name: 'Close toast' }).click();
  await errors.waitFor({ state: 'detached' });
  expect([await button(page, 'Model').textContent(), await button(page, 'Save').isEnabled()]).toEqual([
    'Wren 1 Mini',
    true,
  ]);
  await button(page, 'Notifications').click();
  await box(page, 'A session fails').click();
  await errors.getByText('The change was not saved.').waitFor();
  expect([await box(page, 'A session fails').isChecked(), storedConfig(app)]).toEqual([true, saved]);
});
