// Tests an agent that sends a lot of text in a very short time.
import { expect, it } from 'vitest';
import { tokens } from '@/test/doubles/harness/texts';
import { messages, promptField, send, turnEnded, useChats } from './conversation';

const { start } = useChats();

it('stays usable during 100,000 tokens in ten seconds, and keeps all of them', async () => {
  const app = await start();
  const { page } = app;
  const browser = await page.context().newCDPSession(page);
  await browser.send('Performance.enable');
  /** Returns for how many seconds the page has computed so far. Other programs on the machine don't change this. */
  async function computed(): Promise<number> {
    const { metrics } = await browser.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'ThreadTime')!.value;
  }

  await send(page, '/script flood 100000 10');
  await messages(page).nth(1).waitFor();
  const typed = 'x'.repeat(50);
  const costs: number[] = [];
  for (const letter of typed) {
    const before = await computed();
    await page.keyboard.type(letter);
    await page.evaluate(() => new Promise(requestAnimationFrame));
    costs.push((await computed()) - before);
    await page.waitForTimeout(100);
  }
  expect(await promptField(page).textContent()).toBe(typed);
  const median = costs.toSorted((a, b) => a - b)[costs.length >> 1];
  expect(median).toBeLessThan(0.3);

  await turnEnded(page);
  const text = tokens(100_000).join('');
  await page
    .getByText(`message truncated — showing 64,000 of ${text.length.toLocaleString('en-US')} characters`)
    .waitFor();
  // Compare with `===`, because a failed `toBe` would spend minutes on the diff of such long text.
  await expect.poll(() => app.sessions()[0]?.messages.at(-1)?.content === text).toBe(true);
});
