// Bringing over what other agent applications have, from the real settings into the agent's real files.
import { mkdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { button, send, useChats } from './conversation';
import { activate } from './keyboard';

const chats = useChats();

it('brings skills and servers over once the user has settled a clash, and knows them the next time', async () => {
  const { page, home, dataDir } = await chats.start({ importFailures: { minutes: 'read-only', changelog: null } });
  const box = (name: string) => page.getByRole('checkbox', { name, exact: true });
  const skills = path.join(home, '.config/vexel/harness/skills');
  // A test run keeps the servers, and so the place where installed skills are looked for, in the data directory.
  mkdirSync(skills, { recursive: true });
  mkdirSync(path.join(dataDir, 'harness'), { recursive: true });
  symlinkSync(skills, path.join(dataDir, 'harness/skills'));
  async function beginImport() {
    await button(page, 'General').click();
    await button(page, 'Import…').click();
    await button(page, 'Continue').click();
    await button(page, 'Skills').last().click();
  }

  await button(page, 'Open settings').click();
  await beginImport();
  await page.getByText('“code-review” is offered by more than one tool').waitFor();
  expect(await button(page, 'Continue').isDisabled()).toBe(true);
  await box('Import code-review from Lantern').uncheck();
  await activate(button(page, 'Continue'));
  await page.getByText('Imported 2 skills and 2 servers — some items could not be brought over:').waitFor();
  expect(await page.getByRole('dialog').last().getByRole('listitem').allInnerTexts()).toEqual([
    'minutes — read-only',
    '/apps/harbor/changelog — no result returned for this item',
  ]);
  // The next screen's button has the focus.
  await page.keyboard.press('Enter');
  await page.getByRole('checkbox', { name: 'Debug' }).waitFor();

  await button(page, 'Skills').click();
  await page.getByRole('cell', { name: 'Reads a change as a colleague would' }).waitFor();
  await button(page, 'MCP Servers').click();
  await page.getByText('weather-server').waitFor();

  await beginImport();
  await page.getByLabel('code-review is already set up in Vexel').waitFor();
  const imported = ['Code Review from Harbor Code', 'code-review from Lantern', 'minutes from Lantern'];
  const states = imported.map((name) => box(`Import ${name}`).isChecked());
  expect(await Promise.all(states)).toEqual([false, false, true]);

  await page.keyboard.press('Escape');
  await button(page, 'Import…').waitFor();
  await page.keyboard.press('Escape');
  await send(page, '/script mcp list weather');
  // The agent knows the server, whose program isn't there.
  await page.getByText('spawn weather-server ENOENT').waitFor();
});
