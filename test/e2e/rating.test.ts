// A reply is rated in the real window, and the agent keeps the rating.
import { expect, it } from 'vitest';
import { gateIn } from '@/test/doubles/harness/gate';
import { beginChats, button, useChats } from './conversation';

const { dir, start } = useChats();

it('sends a rating once, keeps what was typed when the agent refuses it, and shows it after a restart', async () => {
  const app = await start({ methods: { '_vexel/feedback': { error: { code: -32603, message: 'No' } } } });
  const { page } = app;
  const ratings = () =>
    app.received().flatMap(({ method, params }) => (method === '_vexel/feedback' ? [params?.reason] : []));
  await beginChats(page, 'Hello');
  const details = page.getByRole('textbox', { name: 'Tell us more' });
  const rate = async (thumb: string, reason: string) => {
    await button(page, thumb).click();
    await button(page, 'Why? (optional)').click();
    await page.getByRole('menuitem', { name: 'Something else…' }).click();
    await expect.poll(() => details.evaluate((field) => field === document.activeElement)).toBe(true);
    await page.keyboard.type(reason);
  };
  await rate('Bad response', 'It forgot the tests.');
  await button(page, 'Submit').click();
  await page.getByText("We couldn't save your feedback. Please try again.", { exact: true }).waitFor();
  expect(await details.inputValue()).toBe('It forgot the tests.');

  const answers = gateIn(dir());
  app.setScript({ methods: { '_vexel/feedback': { gate: answers.file } } });
  await button(page, 'Submit').dblclick();
  await button(page, 'Cancel').click();
  await rate('Good response', 'It was');
  answers.open();
  await page.getByText('Thanks, feedback received!').waitFor();
  await page.keyboard.type(' quick.');
  expect(await details.inputValue()).toBe('It was quick.');
  expect(ratings()).toEqual(['It forgot the tests.', 'It forgot the tests.']);
  await app.quit();

  const { page: later } = await start();
  await button(later, 'Bad response').waitFor();
  expect(await button(later, 'Bad response').getAttribute('aria-pressed')).toBe('true');
  expect(await button(later, 'Good response').count()).toBe(0);
});
