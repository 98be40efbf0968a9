// Commands and files are put into a prompt with the keyboard alone, and reach the agent as plain text.
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { button, promptField, useChats } from './conversation';

const { start } = useChats();

it('sends exactly the command and the paths that its chips show', async () => {
  const { page, home, prompts } = await start();
  mkdirSync(path.join(home, 'docs'));
  const files = { '.gitignore': '*.log\n', 'docs/plan.md': '', 'docs/plan.log': '', 'dropped.txt': '' };
  for (const [name, text] of Object.entries(files)) writeFileSync(path.join(home, name), text);
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  const offered = () => page.getByRole('option').allTextContents();

  await promptField(page).click();
  await page.keyboard.type('/ini');
  await page.getByRole('option', { name: /^\/init/ }).waitFor();
  await press('Enter');
  await page.keyboard.type('with @plan');
  await expect.poll(offered).toEqual(['docs/plan.md']);
  await press('Tab', 'Backspace', 'Backspace');
  await button(page, 'Open file plan.md').waitFor({ state: 'detached' });
  await press('Control+z');
  await button(page, 'Open file plan.md').waitFor();

  const { x, y } = (await promptField(page).boundingBox())!;
  const cdp = await page.context().newCDPSession(page);
  const data = { items: [], files: [path.join(home, 'dropped.txt')], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await cdp.send('Input.dispatchDragEvent', { type, x: x + 400, y: y + 80, data });
  }
  await button(page, 'Open file dropped.txt').waitFor();

  await press('Tab', 'Enter');
  await page.getByRole('option', { name: /^\/init/, selected: true }).waitFor();
  await press('ArrowDown', 'Enter');
  await button(page, 'Edit command review').waitFor();
  await press('Enter');
  await expect.poll(prompts).toEqual([`/review with docs/plan.md ${path.join(home, 'dropped.txt')}`]);
});
