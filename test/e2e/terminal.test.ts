// Shells beside a code session's conversation, in the real window.
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { beforeEach, expect, it } from 'vitest';
import { ProjectStore } from '@/main/sessions/projectStore';
import { button, replyTo, send, useChats } from './conversation';
import { openTerminal, terminalLines as lines } from './workPanel';

const { dir, start } = useChats();

beforeEach(async () => {
  const folderPath = path.join(dir(), 'shop');
  mkdirSync(folderPath);
  const projects = new ProjectStore(path.join(dir(), 'data/app-data/projects.json'));
  await projects.createProject({ name: 'Shop', folderPath });
});

async function beginSession(page: Page, prompt: string): Promise<void> {
  await send(page, prompt);
  await replyTo(page, prompt).waitFor();
}

it("runs a shell in the session's folder, which goes on out of sight and begins anew at a key", async () => {
  const { page } = await start();
  await page.getByRole('tab', { name: 'Code', exact: true }).click();
  await beginSession(page, 'First');
  await openTerminal(page);
  // Asked what it is, the terminal answers once, and not again when it is shown anew.
  await page.keyboard.type('pwd wrong');
  await page.keyboard.press('Control+w');
  await page.keyboard.type("\nprintf '\\033[c'; read -r answer; seq 1 20000; echo shell $$\n\n");
  await expect.poll(() => lines(page)).toContainEqual(expect.stringMatching(/^shell \d+$/));
  const before = await lines(page);
  const shell = before.find((line) => /^shell \d+$/.test(line))!;

  await button(page, 'New session').click();
  await beginSession(page, 'Second');
  await page.getByRole('navigation').getByText('First').click();
  await expect.poll(() => lines(page)).toContain(shell);
  expect((await lines(page)).filter((line) => line === '20000')).toHaveLength(1);
  await page.getByRole('tab', { name: 'Terminal', exact: true }).click();
  await page.keyboard.type('clear; pwd; echo shell $$\n');
  await expect.poll(() => lines(page)).toEqual(expect.arrayContaining([path.join(dir(), 'shop'), shell]));

  await page.keyboard.type('exec seq 1 20000\n');
  await page.getByText('process exited — type to restart').waitFor();
  expect((await lines(page)).filter(Boolean).at(-1)).toBe('20000');
  await page.keyboard.type('echo $((6 * 7))\n');
  await expect.poll(() => lines(page)).toContain('42');
  expect(await lines(page)).not.toContain('20000');

  // While it waits, nothing has the page draw every frame: not its cursor either.
  const moving = () =>
    page.evaluate(() => document.getAnimations().filter(({ playState }) => playState === 'running').length);
  await expect.poll(moving).toBe(0);
});
