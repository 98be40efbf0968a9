// What the composer's toolbar and header set going: a compaction, a model with its level, a prompt that has to wait.
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { gateIn } from '@/test/doubles/harness/gate';
import { beginChats, button, promptField, replyTo, send, stopButton, turnEnded, useChats } from './conversation';

const { dir, start } = useChats();

const gauge = (page: Page) => page.getByRole('img', { name: /context used/ });

it('compacts with instructions and then sends what was typed meanwhile, but not after an abort', async () => {
  const first = gateIn(dir());
  const { page, received, prompts, setScript } = await start({ compaction: { gate: first.file } });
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
  const { page } = await start({ prompts: [[{ say: 'Working.' }, { gate: gate.file }]] });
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
  await button(page, 'Heron 3 Large · Max').and(page.locator(':focus')).waitFor();
  await send(page, '/script state');
  gate.open();
  await expect
    .poll(() => page.locator('pre').allTextContents())
    .toEqual([expect.stringMatching(/heron-3-large[^]*"thinking": "max"/)]);
  await page.reload();
  await button(page, 'Heron 3 Large · Max').waitFor();
});

it('keeps its buttons in a low window, above a long text and the open queue', async () => {
  const gate = gateIn(dir());
  const { page } = await start({ prompts: [[{ say: 'Working.' }, { gate: gate.file }]] });
  await send(page, 'First');
  await page.getByText('Working.').waitFor();
  for (const waiting of ['One', 'Two', 'Three', 'Four', 'Five', 'Six']) await send(page, waiting);
  await button(page, '6 queued').click();
  await promptField(page).fill('line\n'.repeat(30));
  await page.setViewportSize({ width: 800, height: 660 });
  const { y, height } = (await stopButton(page).boundingBox())!;
  expect(y + height).toBeLessThan(660);
});
