// Tests working with the agent by keyboard, with only the information that a screen reader gets.
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { activate, hasFocus } from './keyboard';
import { button, promptField, send, useChats } from './conversation';

const { startShared } = useChats();

/** Records everything that is announced from now on. */
async function listen(page: Page) {
  const region = page.locator('body > [role=status]');
  await region.evaluate((element) => {
    const heard: (string | undefined)[] = [];
    Object.assign(window, { heard });
    const note = ({ addedNodes }: MutationRecord) =>
      heard.push(...[...addedNodes].map((line) => (line as HTMLElement).dataset.text));
    new MutationObserver((changes) => changes.forEach(note)).observe(element, { childList: true });
  });
  return { heard: () => page.evaluate<string[]>('heard') };
}

it('announces each question and answer once, and no streamed text', async () => {
  const { page } = await startShared({
    delayMs: 20,
    prompts: [
      [{ say: 'Good morning.' }],
      [
        { say: 'I tidy up in two steps. ' },
        { run: 'echo one' },
        { run: 'echo two' },
        { say: 'Only **one** was done.' },
      ],
    ],
  });
  // Wait for a first reply, so that nothing is recorded that a slow start announces.
  await send(page, 'Hello');
  await page.locator('[data-text="Vexel: Good morning."]').waitFor({ state: 'attached' });
  const { heard } = await listen(page);
  await send(page, 'Tidy up');

  const asked = (command: string) => `Run command requests permission: ${command}`;
  await expect.poll(heard).toEqual([asked('echo one')]);
  const answerWith = async (name: string) => {
    await expect.poll(() => hasFocus(promptField(page))).toBe(true);
    while (!(await hasFocus(button(page, name)))) await page.keyboard.press('Shift+Tab');
    await page.keyboard.press('Enter');
  };
  await answerWith('Allow once');
  await expect.poll(heard).toEqual([asked('echo one'), asked('echo two')]);
  await answerWith('Reject');
  await expect.poll(heard).toEqual([asked('echo one'), asked('echo two'), 'Vexel: Only one was done.']);
  await button(page, 'Copy message').last().press('Enter');
  await expect.poll(async () => (await heard()).at(-1)).toBe('Copied');
});

it('names the speaker of each message and the new lines of a diff', async () => {
  const diffs = [{ path: 'fees.ts', oldText: 'const fee = 1;', newText: 'const fee = 2;' }];
  const { page } = await startShared({
    prompts: [[{ tool: { name: 'edit', kind: 'edit', diffs } }, { say: 'The fee is higher now.' }]],
  });
  await send(page, 'Raise the fee');
  await button(page, /^Edited/).press('Enter');
  await expect
    .poll(() => page.getByRole('region', { name: 'Conversation' }).ariaSnapshot())
    .toMatch(
      new RegExp(
        [
          'heading "You".*\\n.*Raise the fee',
          'group "Changes in fees.ts": 1 removed const fee = 1; 1 added const fee = 2;',
          'heading "Vexel".*\\n.*The fee is higher now',
        ].join('[^]*'),
      ),
    );

  // Orca takes what is at the same height for one line, and would skip the text after the heading.
  // Measure both at once, because the conversation may still be scrolling.
  const heading = await page.getByRole('heading', { name: 'Vexel' }).last().elementHandle();
  const distance = await page
    .getByText('The fee is higher now.')
    .evaluate((text, above) => text.getBoundingClientRect().y - above!.getBoundingClientRect().y, heading);
  expect(distance).toBeGreaterThan(10);
});

it('announces the result of a button that disappears', async () => {
  const { page } = await startShared({ prompts: [[{ say: 'Good morning.' }]] });
  await send(page, 'Hello');
  await page.locator('[data-text="Vexel: Good morning."]').waitFor({ state: 'attached' });
  const { heard } = await listen(page);
  await activate(button(page, 'Close Hello'));
  await expect.poll(heard).toEqual(['Closed']);
});

it('keeps a screen reader in the topmost dialog, but hides nothing behind a menu', async () => {
  const { page } = await startShared();
  const cdp = await page.context().newCDPSession(page);
  const names = ['Open settings', 'Account', 'Cancel'];
  /** Returns which of these buttons exist for the browser's accessibility tree. */
  const reachable = async () => {
    const { nodes } = await cdp.send('Accessibility.getFullAXTree');
    const buttons = nodes.filter(({ ignored, role }) => !ignored && role?.value === 'button');
    return names.filter((name) => buttons.some((node) => node.name?.value === name));
  };
  await activate(button(page, 'Ask first'));
  await page.getByRole('menu').waitFor();
  expect(await reachable()).toEqual(['Open settings']);
  await page.keyboard.press('Escape');

  await activate(button(page, 'Open settings'));
  await expect.poll(reachable).toEqual(['Account']);
  await activate(button(page, 'Account'));
  await activate(button(page, 'Log out'));
  await expect.poll(reachable).toEqual(['Cancel']);
  await page.keyboard.press('Escape');
  await button(page, 'Account').waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(reachable).toEqual(['Open settings']);
  await expect.poll(() => hasFocus(button(page, 'Open settings'))).toBe(true);
});

it('does not lose the focus if the search is opened above a menu', async () => {
  const { page } = await startShared();
  await promptField(page).waitFor();
  await activate(button(page, 'Ask first'));
  await page.getByRole('menu').waitFor();
  await page.keyboard.press('Control+k');
  await page.getByRole('dialog').waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(() => hasFocus(promptField(page))).toBe(true);
});
