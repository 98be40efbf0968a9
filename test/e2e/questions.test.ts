// The agent and its subagents ask, the user answers, and the answer arrives as the agent's form wants it.
import { expect, it } from 'vitest';
import { button, promptField, send, stopButton, useChats } from './conversation';

const { start } = useChats();

it('puts questions in turn, and again to a new page', async () => {
  const { page } = await start();
  await send(page, '/script question select; question input');
  await page.getByRole('dialog', { name: 'Which colour?' }).waitFor();
  await page.reload();
  await button(page, 'Green').click();
  await button(page, 'Submit').click();
  await page.getByPlaceholder('a short name').waitFor();
  await page.keyboard.type(' loader ');
  await page.keyboard.press('Enter');
  await page.getByText('The answer was "green".').waitFor();
  await page.getByText('The answer was " loader ".').waitFor();
  await expect.poll(() => promptField(page).evaluate((field) => field === document.activeElement)).toBe(true);
});

it('names the subagents that ask, also on a new page, and leaves Stop within reach', async () => {
  const { page } = await start();
  const stack = page.getByRole('complementary', { name: 'Requests of subagents' });
  const askers = () => stack.getByText(/^Child: /).allTextContents();
  await send(page, '/script asking subagents');
  await expect.poll(askers).toHaveLength(2);
  await page.reload();
  await expect.poll(askers).toEqual(['Child: Run the tests', 'Child: Name the module']);
  await page.setViewportSize({ width: 900, height: 600 });
  await stopButton(page).click({ trial: true });

  await stack.getByRole('textbox').fill('limits');
  await button(page, 'Submit').click();
  await stack.locator('[data-kind="allow_once"]').click();
  await page.getByText('The tests have run, and the name is "limits".').waitFor();
  expect(await stack.count()).toBe(0);
});
