// Tests an agent that sends a lot of text in a very short time.
import { expect, it } from 'vitest';
import { tokens } from '@/test/doubles/harness/texts';
import { messages, promptField, send, turnEnded, useChats } from './conversation';

const { start } = useChats();

it('stays usable during 100,000 tokens in ten seconds, and keeps all of them', async () => {
  const app = await start();
  const { page } = app;
  await send(page, '/script flood 100000 10');
  await messages(page).nth(1).waitFor();

  const waits: number[] = [];
  for (const until = Date.now() + 8000; Date.now() < until; await page.waitForTimeout(100)) {
    const pressed = Date.now();
    await page.keyboard.type('x');
    await page.evaluate(() => new Promise(requestAnimationFrame));
    waits.push(Date.now() - pressed);
  }
  expect(await promptField(page).textContent()).toBe('x'.repeat(waits.length));
  expect(waits.toSorted((a, b) => a - b)[waits.length >> 1]).toBeLessThan(300);

  await turnEnded(page);
  const text = tokens(100_000).join('');
  await page
    .getByText(`message truncated — showing 64,000 of ${text.length.toLocaleString('en-US')} characters`)
    .waitFor();
  // Compare with `===`, because a failed `toBe` would spend minutes on the diff of such long text.
  await expect.poll(() => app.sessions()[0]?.messages.at(-1)?.content === text).toBe(true);
});
