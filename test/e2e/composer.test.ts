// Tests the composer in the real window: the keyboard focus, commands and files in a prompt, and the toolbar.
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { gateIn } from '@/test/doubles/harness/gate';
import {
  beginChats,
  button,
  messages,
  promptField,
  replyTo,
  send,
  stopButton,
  tabs,
  turnEnded,
  useChats,
} from './conversation';
import { activate } from './keyboard';

const { dir, startShared } = useChats();

const gauge = (page: Page) => page.getByRole('img', { name: /context used/ });
const hasFocus = (page: Page) => promptField(page).and(page.locator(':focus')).waitFor();

async function typeOn(page: Page, text: string): Promise<string | null> {
  await hasFocus(page);
  await page.keyboard.type(text);
  return promptField(page).textContent();
}

it('returns the focus to the composer after the user has clicked something else', async () => {
  const { page } = await startShared();
  await send(page, 'First');
  await messages(page).nth(1).waitFor();
  await turnEnded(page);
  await typeOn(page, 'one three');
  for (const _letter of ' three') await page.keyboard.press('ArrowLeft');
  await page.getByTitle(/^Model: /).click();
  await page.getByRole('menuitem').last().click();
  expect(await typeOn(page, ' two')).toBe('one two three');
  // A second click on its button closes the menu. If the button had the focus then, Enter would open the menu again.
  await page.getByTitle('Mode: Ask first').click();
  await page.getByRole('menu').waitFor();
  await page.getByTitle('Mode: Ask first').click();
  await promptField(page).and(page.locator(':focus')).waitFor();
  await button(page, 'Open settings').click();
  await page.getByRole('dialog').waitFor();
  await page.keyboard.press('Tab');
  // While the dialog fades out, its button still has the focus.
  await page.keyboard.press('Escape');
  await page.keyboard.type(' an');
  await button(page, 'Switch to dark mode').click();
  // Enter presses the button again. In the composer, it would send half a prompt.
  await page.keyboard.press('Enter');
  await button(page, 'Switch to dark mode').click();
  await page.keyboard.type('d');
  expect(await promptField(page).textContent()).toBe('one two and three');
  await page.getByRole('tab', { name: 'First' }).click();
  expect(await typeOn(page, ' a')).toBe('one two and a three');

  await button(page, 'New chat').dblclick();
  expect(await typeOn(page, 'Second')).toBe('Second');
  await page.getByRole('tab', { name: 'First' }).click();
  expect(await typeOn(page, ' four')).toBe('one two and a three four');

  await button(page, 'New chat').click();
  await button(page, 'Saved sessions').click();
  await button(page, 'Open First').click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  expect(await typeOn(page, ' five')).toBe('one two and a three four five');
});

it('chooses nothing if a click misses the text, opens a menu over it, and the user clicks and types again', async () => {
  const { page } = await startShared();
  // Below a conversation, the menu opens above its button.
  await send(page, 'First');
  await messages(page).nth(1).waitFor();
  await turnEnded(page);
  const mode = page.getByTitle('Mode: Ask first');
  // The end of the menu ignores clicks at first. A busy machine may need more time for the second click.
  const longer = await page.addStyleTag({ content: '[role="menu"]::after { animation-delay: 3600s !important; }' });
  await promptField(page).click();
  await mode.click();
  await page.getByRole('menuitem', { name: /^Full access/ }).click({ force: true });
  await page.keyboard.type('for two');
  expect(await typeOn(page, ' days')).toBe('for two days');
  await mode.click();
  // Entries that don't cover the text can be chosen at once.
  await page.getByRole('menuitem', { name: /^Plan/ }).click({ force: true });
  await page.getByTitle('Mode: Plan').waitFor();
  await longer.evaluate((style: HTMLStyleElement) => style.remove());
});

it('returns the focus to a button that was used with the keyboard, unless the user continues with a prompt', async () => {
  const { page } = await startShared();
  const focused = (target: Locator) => target.and(page.locator(':focus')).waitFor();
  await activate(button(page, 'Open settings'));
  await page.getByRole('dialog').waitFor();
  await page.keyboard.press('Escape');
  await focused(button(page, 'Open settings'));

  await page.getByRole('tab', { name: 'Code', exact: true }).click();
  await activate(button(page, 'New project'));
  await focused(page.getByRole('textbox', { name: 'Project name' }));
  await page.keyboard.type('Shop');
  await page.keyboard.press('Enter');
  await typeOn(page, 'Please fix the tests');
  await page.keyboard.press('Enter');
  await replyTo(page, 'Please fix the tests').waitFor();
  await turnEnded(page);

  await activate(button(page, 'Switch to TUI'));
  await focused(page.getByRole('textbox', { name: 'Terminal input' }));
  await button(page, 'Switch to UI').press('Enter');
  await activate(page.getByRole('dialog').getByRole('button', { name: 'Switch to UI' }));
  expect(await typeOn(page, 'Thank you')).toBe('Thank you');
});

it('deletes a letter together with its accents or vowel signs', async () => {
  const { page } = await startShared();
  await promptField(page).fill('e\u0301\u0939\u093f!');
  for (const key of ['Control+Home', 'Delete', 'Delete']) await page.keyboard.press(key);
  expect(await promptField(page).textContent()).toBe('!');
});

it('keeps what is typed after the first prompt, even if the code that draws the conversation is still loading', async () => {
  const { page } = await startShared();
  let letThrough = () => {};
  const gate = new Promise<void>((resolve) => (letThrough = resolve));
  await page.route(/AgentTimelineView/, (route) => gate.then(() => route.fallback()));
  await page.reload();
  await typeOn(page, 'First');
  await page.keyboard.press('Enter');
  // Wait for a reply from the main process. A session that hadn't waited for the code would have replaced the composer
  // by then.
  await page.evaluate(`vexel.requestTabState('chat')`);
  await page.keyboard.type('Second');
  letThrough();
  await replyTo(page, 'First').waitFor();
  expect(await typeOn(page, ' half')).toBe('Second half');
});

it('keeps the selected text if the user leaves the selection with Ctrl and an arrow key', async () => {
  const { page } = await startShared();
  await promptField(page).fill('one two');
  for (const key of ['Control+a', 'Control+ArrowRight', '!']) await page.keyboard.press(key);
  expect(await promptField(page).textContent()).toBe('one two!');
});

it('marks a chat whose prompt was returned, and keeps the focus in a name that is being edited', async () => {
  const error = { code: -32603, message: 'No room' };
  const gate = gateIn(dir());
  const { page } = await startShared({ methods: { 'session/new': { gate: gate.file, error } } });
  await send(page, 'Refused');
  await tabs(page).hover();
  await button(page, /^Rename/).click();
  await page.keyboard.type('A new');
  gate.open();
  await promptField(page).getByText('Refused').waitFor();
  await page.keyboard.type(' name');
  await page.keyboard.press('Enter');
  await page
    .getByRole('tab', { name: 'A new name' })
    .getByRole('img', { name: /^Recovered draft/ })
    .waitFor();
  expect(await promptField(page).textContent()).toBe('Refused');
});

it('keeps all lines of dictated text, and the caret behind them', async () => {
  const { page, prompts } = await startShared();
  await promptField(page).fill('first\nlast');
  for (const key of ['ArrowUp', 'End', 'Shift+Enter']) await page.keyboard.press(key);
  await page.keyboard.insertText('second\nthird');
  for (const key of ['!', 'Enter']) await page.keyboard.press(key);
  await expect.poll(prompts).toEqual(['first\nsecond\nthird!\nlast']);
});

it('keeps the prompt when the user undoes what they have typed into the search, but not after a click beside it', async () => {
  const { page } = await startShared();
  await promptField(page).click();
  await page.keyboard.type('A long prompt');
  await page.keyboard.press('Control+k');
  await page.keyboard.type('word');
  for (let presses = 0; presses < 3; presses++) await page.keyboard.press('Control+z');
  await page.keyboard.press('Escape');
  expect(await promptField(page).textContent()).toBe('A long prompt');
  await promptField(page).blur();
  await page.keyboard.press('Control+z');
  await expect.poll(() => promptField(page).textContent()).not.toBe('A long prompt');
});

it('continues on a new line that was begun before a look at another chat', async () => {
  const { page, prompts } = await startShared();
  await beginChats(page, 'First', 'Second');
  await typeOn(page, 'one');
  await page.keyboard.press('Shift+Enter');
  await page.getByRole('tab', { name: 'First' }).click();
  await expect.poll(() => promptField(page).textContent()).toBe('');
  await page.getByRole('tab', { name: 'Second' }).click();
  await expect.poll(() => promptField(page).textContent()).toBe('one');
  await typeOn(page, 'two');
  for (const key of ['Shift+Enter', 'Enter']) await page.keyboard.press(key);
  await expect.poll(prompts).toEqual(['First', 'Second', 'one\ntwo']);
});

it('sends exactly the command and the paths that its chips show', async () => {
  const { page, home, prompts } = await startShared();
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

it('compacts with instructions, then sends what was typed in the meantime, but not after an abort', async () => {
  const first = gateIn(dir());
  const { page, received, prompts, setScript } = await startShared({ compaction: { gate: first.file } });
  await beginChats(page, 'First');
  await send(page, '/compact keep names');
  await gauge(page).locator('[data-sweep]').waitFor();
  await send(page, 'Meanwhile');
  await button(page, '1 queued').waitFor();
  await page.reload();
  await gauge(page).locator('[data-sweep]').waitFor();
  first.open();
  await replyTo(page, 'Meanwhile').waitFor();
  await turnEnded(page);
  expect(received().find(({ method }) => method === '_vexel/compact')?.params?.instructions).toBe('keep names');

  setScript({ compaction: { gate: gateIn(dir()).file } });
  await gauge(page).click();
  await button(page, 'Compact').click();
  await button(page, 'Abort compaction').waitFor();
  await send(page, 'Waits');
  await button(page, '1 queued').waitFor();
  await gauge(page).press('Enter');
  await button(page, 'Send message').waitFor();
  expect([await button(page, '1 queued').isVisible(), prompts()]).toEqual([true, ['First', 'Meanwhile']]);
});

it('runs the next prompt with the model and level that were chosen by keyboard during a turn', async () => {
  const gate = gateIn(dir());
  const { page } = await startShared({ prompts: [[{ say: 'Working.' }, { gate: gate.file }]] });
  await send(page, 'First');
  await page.getByText('Working.').waitFor();
  await stopButton(page).waitFor();
  await button(page, 'DeepSeek v4.1 Flash · Low').press('Enter');
  await page.getByLabel('Search models').pressSequentially('her');
  await page.keyboard.press('ArrowRight');
  await page.getByRole('menuitemradio', { name: 'Medium' }).and(page.locator(':focus')).waitFor();
  await page.keyboard.press('End');
  await page.getByRole('menuitemradio', { name: 'Max' }).and(page.locator(':focus')).waitFor();
  await page.keyboard.press('Enter');
  await button(page, 'Heron 3 Large · Max').waitFor();
  await promptField(page).and(page.locator(':focus')).waitFor();
  await send(page, '/script state');
  gate.open();
  await expect
    .poll(() => page.locator('pre').allTextContents())
    .toEqual([expect.stringMatching(/heron-3-large[^]*"thinking": "max"/)]);
  await page.reload();
  await button(page, 'Heron 3 Large · Max').waitFor();
});

it('keeps its buttons visible in a low window, with long text and an open queue', async () => {
  const gate = gateIn(dir());
  const { page } = await startShared({ prompts: [[{ say: 'Working.' }, { gate: gate.file }]] });
  await send(page, 'First');
  await page.getByText('Working.').waitFor();
  for (const waiting of ['One', 'Two', 'Three', 'Four', 'Five', 'Six']) await send(page, waiting);
  await button(page, '6 queued').click();
  await promptField(page).fill('line\n'.repeat(30));
  await page.setViewportSize({ width: 800, height: 660 });
  const { y, height } = (await stopButton(page).boundingBox())!;
  expect(y + height).toBeLessThan(660);
});
