// Skills in the real window: whoever changes their folder, the settings and a new chat's commands follow.
import { existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { button, promptField, useChats } from './conversation';
import { activate, hasFocus } from './keyboard';

const chats = useChats();

function writeSkill(folder: string, description: string): void {
  mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(folder, 'SKILL.md'), `---\nname: deploy\ndescription: ${description}\n---\n`);
}

it('follows a skill that is moved in, edited, deleted with its folder, and made again', async () => {
  const { page, home } = await chats.start();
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
  // The dialog for files is out of reach of the page.
  await expect.poll(() => page.evaluate(() => document.activeElement?.matches('html > div'))).toBe(true);
  await page.keyboard.press('Escape');
  await expect.poll(() => hasFocus(button(page, 'Add'))).toBe(true);
});
