// A notification says that a turn has ended, and a click on it opens the conversation.
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { resolveNotificationSettings } from '@/shared/constants/preferences';
import { gateIn } from '@/test/doubles/harness/gate';
import { beginChats, button, messages, promptField, send, tabs, useChats } from './conversation';

const { dir, start } = useChats();

/** Stands in for the desktop: gives the texts of the notifications, and clicks on the last one. */
async function watchNotifications(page: Page) {
  await page.evaluate(() => {
    const shown: object[] = [];
    class Notification {
      constructor(
        readonly title: string,
        readonly options: { body: string },
      ) {
        shown.push(this);
      }
      close() {}
    }
    Object.assign(window, { Notification, shown });
  });
  return {
    texts: () => page.evaluate(`shown.map(({ title, options }) => title + ': ' + options.body)`),
    click: () => page.evaluate('shown.at(-1).onclick()'),
  };
}

it('opens a conversation that the page has never shown, from another mode', async () => {
  const gate = gateIn(dir());
  const { page } = await start({ prompts: [null, [{ gate: gate.file }, { say: 'Back again.' }]] });
  await beginChats(page, 'near');
  await button(page, 'New chat').click();
  await send(page, 'far away');
  await tabs(page).filter({ hasText: 'near' }).click();
  await messages(page).getByText('near', { exact: true }).waitFor();
  await page.reload();
  await promptField(page).waitFor();

  const desktop = await watchNotifications(page);
  // To a page that a test drives, the window always has the focus.
  const notifications = { ...resolveNotificationSettings(), onlyWhenBackground: false };
  await page.evaluate((patch) => window.vexel.updateConfig(patch), { notifications });
  await page.getByRole('tab', { name: 'Code', exact: true }).click();
  gate.open();
  await expect.poll(desktop.texts).toEqual(['Agent finished: far away']);
  await button(page, 'Open settings').click();
  await page.getByRole('dialog').waitFor();
  await desktop.click();
  await page.getByText('Back again.').waitFor();
  // The user goes on there.
  await promptField(page).and(page.locator(':focus')).waitFor();
});
