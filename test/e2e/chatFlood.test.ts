// Tests an agent that sends a lot of text in a very short time.
import { expect, it } from 'vitest';
import { tokens } from '@/test/doubles/harness/texts';
import { messages, promptField, send, turnEnded, useChats } from './conversation';

const { start } = useChats();

it('stays usable during 100,000 tokens in ten seconds, and keeps all of them', async () => {
  const app = await start();
  const { page } = app;
  /** Types for this long. Returns how many milliseconds each character took to appear. */
  async function type(forMs: number): Promise<number[]> {
    const waits: number[] = [];
    for (const until = Date.now() + forMs; Date.now() < until; await page.waitForTimeout(100)) {
      const pressed = Date.now();
      await page.keyboard.type('x');
      await page.evaluate(() => new Promise(requestAnimationFrame));
      waits.push(Date.now() - pressed);
    }
    return waits;
  }
  const median = (waits: number[]) => waits.toSorted((a, b) => a - b)[waits.length >> 1]!;

  await promptField(page).focus();
  const before = await type(2000);
  await send(page, '/script flood 100000 10');
  await messages(page).nth(1).waitFor();
  const during = await type(8000);
  expect(await promptField(page).textContent()).toBe('x'.repeat(during.length));
  // On a busy machine, typing is slow even without the flood.
  expect(median(during)).toBeLessThan(Math.max(300, 15 * median(before)));

  await turnEnded(page);
  const text = tokens(100_000).join('');
  await page
    .getByText(`message truncated — showing 64,000 of ${text.length.toLocaleString('en-US')} characters`)
    .waitFor();
  // Compare with `===`, because a failed `toBe` would spend minutes on the diff of such long text.
  await expect.poll(() => app.sessions()[0]?.messages.at(-1)?.content === text).toBe(true);
});
