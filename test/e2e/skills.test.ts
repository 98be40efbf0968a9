// Tests skills in the real window. The settings and the commands of a new chat follow every change to their folder. The
// user can also import skills and servers from other agent applications.
import { existsSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { button, promptField, send, useChats } from './conversation';
import { activate, hasFocus } from './keyboard';

const { startShared } = useChats();

function writeSkill(folder: string, description: string): void {
  mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(folder, 'SKILL.md'), `---\nname: deploy\ndescription: ${description}\n---\n`);
}

it('follows a skill that is moved in, edited, deleted with its folder, and created again', async () => {
  const { page, home } = await startShared();
  const skills = path.join(home, '.config/vexel/harness/skills');
  await promptField(page).fill('/skill:');
  writeSkill(path.join(home, 'elsewhere/team/deploy'), 'Ships it');
  mkdirSync(skills, { recursive: true });
  renameSync(path.join(home, 'elsewhere'), path.join(skills, 'moved'));
  await page.getByText('Ships it').waitFor();
  writeSkill(path.join(skills, 'moved/team/deploy'), 'Ships it twice');
  await page.getByText('Ships it twice').waitFor();

  await page.keyboard.press('Escape');
  await button(page, 'Open settings').click();
  await button(page, 'Skills').click();
  await page.getByRole('cell', { name: 'Ships it twice' }).waitFor();
  rmSync(skills, { recursive: true });
  await page.getByText('No skills installed.').waitFor();
  writeSkill(path.join(skills, 'deploy'), 'Is back');
  await page.getByRole('cell', { name: 'Is back' }).waitFor();

  await activate(button(page, 'Delete deploy'));
  await activate(button(page, 'Delete'));
  await page.getByText('No skills installed.').waitFor();
  await expect.poll(() => hasFocus(button(page, 'Skills'))).toBe(true);
  expect([existsSync(skills), existsSync(path.join(skills, 'deploy'))]).toEqual([true, false]);

  await activate(button(page, 'Add'));
  await page.keyboard.press('Enter');
  // The file dialog has the focus. Tests can see its outer element, but not its content.
  await expect.poll(() => page.evaluate(() => document.activeElement?.matches('html > div'))).toBe(true);
  await page.keyboard.press('Escape');
  await expect.poll(() => hasFocus(button(page, 'Add'))).toBe(true);
});

it('imports skills and servers after the user has resolved a conflict, and recognises them the next time', async () => {
  const { page, home, dataDir } = await startShared({ importFailures: { minutes: 'read-only', changelog: null } });
  const box = (name: string) => page.getByRole('checkbox', { name, exact: true });
  const skills = path.join(home, '.config/vexel/harness/skills');
  // In a test run, the servers are in the data folder. Installed skills are expected next to them.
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
    // Two applications have a server with this name.
    'weather — another item with this name was imported',
    '/apps/harbor/changelog — no result returned for this item',
  ]);
  // The button on the next screen has the focus.
  await page.keyboard.press('Enter');
  await button(page, 'Import…').waitFor();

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
  // The agent knows the server, but its program doesn't exist.
  await page.getByText('spawn weather-server ENOENT').waitFor();
});
