// Tests the panel beside a code session's conversation: the agent's changes, and the files on disk.
import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { beforeEach, expect, it } from 'vitest';
import { ProjectStore } from '@/main/sessions/projectStore';
import { findBrowser } from '@/shell/chromium/findBrowser.mjs';
import { button, promptField, send, turnEnded, useChats } from './conversation';
import { openTerminal, pane, shownLines, workTabs } from './workPanel';

const { dir, start } = useChats();

const inProject = (name: string) => path.join(dir(), 'shop', name);
function write(name: string, text: string): void {
  mkdirSync(path.dirname(inProject(name)), { recursive: true });
  writeFileSync(inProject(name), text);
}

/** Returns one line of 900 KB in which every `step`th call uses another function. */
const minified = (step: number) =>
  Array.from({ length: 100_000 }, (_, index) => `${index % step ? 'f' : 'g'}(${index});`).join('');

const lines = (count: number) => Array.from({ length: count }, (_, index) => `const line${index + 1} = 0;\n`).join('');

/** Creates a project with a repository in which everything is committed. */
beforeEach(async () => {
  write('dist/app.min.js', minified(100_000));
  write('src/cart.ts', lines(300));
  write('src/money.ts', 'export const cents = 100;\n');
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.c', ...args], { cwd: inProject('') });
  git('init', '--quiet', '--initial-branch=main');
  git('add', '.');
  git('commit', '--no-gpg-sign', '--quiet', '--message=first');
  const projects = new ProjectStore(path.join(dir(), 'data/app-data/projects.json'));
  await projects.createProject({ name: 'Shop', folderPath: inProject('') });
});

const switchToCode = (page: Page) => page.getByRole('tab', { name: 'Code', exact: true }).click();
async function beginSession(page: Page, prompt: string): Promise<void> {
  await switchToCode(page);
  // The session must work in the folder to which the test writes.
  await page.getByRole('checkbox', { name: 'Use worktree' }).uncheck();
  await send(page, prompt);
  await turnEnded(page);
  await pane(page).getByText('No changes in this view.').waitFor();
}

it('shows the differences from the last commit, and follows the disk', async () => {
  const { page, quit } = await start();
  // The editor reads its colours from an element that has just changed. A transition would delay the change.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await beginSession(page, 'Hello');

  // Comparing a long line must not delay the other diffs.
  const row = (name: string) => pane(page).getByRole('listitem').filter({ hasText: name });
  write('dist/app.min.js', minified(100));
  await row('app.min.js').locator('.view-line').first().waitFor({ state: 'attached' });
  write('src/money.ts', 'export const cents = 10;\n');
  await row('money.ts').locator('.line-insert').first().waitFor();
  await expect.poll(() => shownLines(page)).toContain('export const cents = 10;');
  write('src/money.ts', 'export const cents = 1;\n');
  await expect.poll(() => shownLines(page)).toContain('export const cents = 1;');
  write('all/new/when to use names with blanks.md', '# One\n');
  await expect.poll(() => shownLines(page)).toContain('# One');
  write('all/new/when to use names with blanks.md', '# Two\n');
  await expect.poll(() => shownLines(page)).toContain('# Two');
  // A long name has two parts, and keeps the blank between them.
  expect(await row('with blanks.md').getByText('when to use').innerText()).toBe('when to use ');

  // A long line of JSON can be shown completely without freezing the page.
  write('all/new/long.json', JSON.stringify(Array.from({ length: 40_000 }, (_, id) => ({ id }))));
  await row('long.json')
    .locator('.modified .view-line')
    .click({ position: { x: 9, y: 9 } });
  await page.keyboard.press('End');
  await row('long.json').getByText('Show more').click();
  await page.keyboard.press('End');
  await expect.poll(async () => (await shownLines(page)).some((line) => line.endsWith('{"id":39999}]'))).toBe(true);

  // The mouse selects the line that it points at, even if the file's first line is above the visible part of the list.
  write('all/a.ts', lines(30));
  await row('a.ts').scrollIntoViewIfNeeded();
  const lastLine = row('a.ts').locator('.view-line', { hasText: 'line30 ' });
  await lastLine.waitFor();
  await row('with blanks.md').evaluate((element) => element.scrollIntoView({ block: 'end' }));
  await lastLine.dblclick();
  await expect.poll(() => row('a.ts').locator('.modified .active-line-number').textContent()).toBe('30');

  // A triple click on a deleted line also selects the beginning of the next deleted part.
  await button(page, 'Switch to inline view').click();
  write('src/cart.ts', lines(1000).replace('line5 = 0', 'line5 = 1').replace('line7 = 0', 'line7 = 1'));
  await row('cart.ts').scrollIntoViewIfNeeded();
  await row('cart.ts').locator('.line-delete .view-line', { hasText: 'line5 ' }).click({ clickCount: 3 });
  await page.keyboard.press('Control+C');
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('const line5 = 0;');
  // The new number of a line is right behind its old one, so it needs more room than its four digits.
  const number = row('cart.ts').locator('.modified .line-numbers', { hasText: /^7$/ });
  const digitsOfRoom = await number.evaluate((element) => {
    const digit = document.createRange();
    digit.selectNodeContents(element);
    return element.clientWidth / digit.getBoundingClientRect().width;
  });
  expect(digitsOfRoom).toBeGreaterThan(4.5);
  await button(page, 'Switch to split view').click();

  // At the top of a file that begins with a collapsed part, what the agent adds there is visible.
  const longer = lines(300) + lines(200).replaceAll('line', 'added');
  write('src/cart.ts', longer);
  await row('cart.ts').scrollIntoViewIfNeeded();
  const collapsed = row('cart.ts').locator('.modified .diff-hidden-lines-widget');
  await expect.poll(() => collapsed.count()).toBe(1);
  write('src/cart.ts', `// The cart\n${longer}`);
  await expect.poll(() => shownLines(page)).toContain('// The cart');

  // The lines that are being read stay in place when the agent changes visible and collapsed parts above them.
  await row('cart.ts').locator('.view-line', { hasText: 'added5 =' }).click();
  for (const key of ['PageDown', 'PageDown', 'PageDown']) await page.keyboard.press(key);
  await expect.poll(() => shownLines(page)).toContain('const added90 = 0;');
  const longest = '// The cart\n'.repeat(100) + longer;
  write('src/cart.ts', longest);
  await row('cart.ts').locator('.modified .line-numbers', { hasText: '490' }).waitFor();
  write('src/cart.ts', longest.replace('line100 = 0', 'line100 = 1'));
  await expect.poll(() => collapsed.count()).toBe(2);
  expect(await shownLines(page)).toContain('const added90 = 0;');
  expect(await quit()).toEqual({ code: 0, signal: null });
});

it('opens a path in a reply at its line, sends lines to the agent, and restores all after a restart', async () => {
  const app = await start({ prompts: [[{ say: 'See `src/cart.ts:200`.' }]] });
  let { page } = app;
  await beginSession(page, 'Where?');
  await page.getByRole('link', { name: 'src/cart.ts:200' }).click();
  await expect.poll(() => shownLines(page)).toContain('const line200 = 0;');
  await pane(page).locator('.file-reveal-line-highlight').waitFor();

  for (const line of ['line200 ', 'line202 ']) {
    await pane(page).locator('.view-line', { hasText: line }).click();
    for (const key of ['Home', 'Shift+End', 'Shift+F10']) await page.keyboard.press(key);
    // The menu ignores clicks at first.
    await page.getByRole('menuitem', { name: 'Copy to chat' }).hover();
    await page.keyboard.press('Enter');
    await button(page, /^Remove cart\.ts/)
      .first()
      .waitFor();
  }
  await button(page, 'Remove cart.ts:202').waitFor();
  // The code keeps the focus, even after a search, but it is read-only.
  await page.keyboard.press('Control+f');
  await page.getByRole('textbox', { name: 'Find' }).and(page.locator(':focus')).waitFor();
  await page.keyboard.type('line');
  // What the user types after a click in the search continues the searched word, and isn't part of the prompt.
  await button(page, /^Next Match/).click();
  await page.keyboard.type('9');
  // In the middle of a prompt, Enter goes to the next match too, and doesn't send half of the prompt.
  await promptField(page).click();
  await page.keyboard.type('The');
  await button(page, /^Next Match/).click();
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  await page.keyboard.type('se?');
  await button(page, 'Files').click();
  await page.getByRole('button', { name: 'money.ts' }).dblclick();
  await page.getByRole('button', { name: /^Pin files/ }).click();
  await promptField(page).press('Enter');
  await turnEnded(page);
  expect(app.prompts().at(-1)).toMatch(
    /^These\?\n.*"200-200">const line200 = 0;<.*\n.*"202-202">const line202 = 0;<.*$/,
  );
  const before = await workTabs(page);
  expect(before).toEqual(['Changes', 'src/money.ts']);
  await app.quit();

  ({ page } = await start());
  await switchToCode(page);
  await expect.poll(() => shownLines(page)).toEqual(['export const cents = 100;', '']);
  expect(await workTabs(page)).toEqual(before);
  await button(page, 'Unpin files panel (show as overlay)').waitFor();
});

it('provides the text of diffs and terminals to a screen reader, even in high contrast mode', async () => {
  // The option makes the browser behave as if a screen reader were running.
  const browser = path.join(dir(), 'read-browser');
  writeFileSync(browser, `#!/bin/sh\nexec "${findBrowser()}" --force-renderer-accessibility "$@"\n`, { mode: 0o700 });
  const { page } = await start({}, { env: { VEXEL_BROWSER_PATH: browser } });
  await page.emulateMedia({ forcedColors: 'active' });
  await beginSession(page, 'Hello');
  write('src/money.ts', 'export const cents = 10;\n');
  await pane(page).locator('.line-insert').first().waitFor();
  const newText = pane(page).getByRole('textbox', { name: 'New text' });
  await newText.focus();
  await expect.poll(() => newText.textContent()).toBe('export const cents = 10;');

  await openTerminal(page);
  const input = page.getByRole('textbox', { name: 'Terminal input', description: 'Shift+Escape to leave' });
  await input.and(page.locator(':focus')).waitFor();
  const printed = (text: string) => pane(page).getByRole('listitem').filter({ hasText: text }).waitFor();
  const announced = (text: string) => page.locator(`[role=status] [data-text*="${text}"]`);
  await page.keyboard.type('echo harbour-$((40+2))\n');
  await printed('harbour-42');
  await announced('harbour-42').waitFor({ state: 'attached' });

  // After a lot of output, the user still hears how the command ends, even if its last line fills several rows.
  await page.keyboard.type('seq 100; printf "quay-$((3+4))%0200d\\n"\n');
  await announced('quay-7').waitFor({ state: 'attached' });

  // A program that continues must not interrupt a user who is working elsewhere.
  await page.keyboard.type('until [ -e go ]; do sleep 0.1; done; echo tide-$((1+1))\n');
  await page.keyboard.press('Shift+Escape');
  write('go', '');
  await printed('tide-2');
  expect(await announced('tide-2').count()).toBe(0);
});
