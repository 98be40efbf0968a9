// Tests diagrams in the real window: the sandboxed frame under the page's security policy, and the clipboard.
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { gateIn } from '@/test/doubles/harness/gate';
import { DIAGRAMS, fenced } from '@/test/doubles/harness/scenes/diagrams';
import { markdown } from '@/test/doubles/harness/texts';
import { button, send, turnEnded, useChats } from './conversation';

const { dir, startShared } = useChats();

const pictures = (page: Page) => button(page, 'Open diagram full screen');

it('draws a diagram at its closing fence and again for the dark theme, copies it and enlarges it', async () => {
  const gate = gateIn(dir());
  const open = `\`\`\`mermaid\n${DIAGRAMS.flowchart}\n`;
  const { page } = await startShared({
    prompts: [[{ say: open }, { gate: gate.file }, { say: '```' }, 'bad diagrams']],
  });
  await send(page, 'Draw it');
  await page.locator('pre', { hasText: '(Queue)' }).waitFor();
  expect(page.frames()).toHaveLength(1);
  gate.open();
  await pictures(page).nth(1).waitFor();
  await turnEnded(page);
  expect(await button(page, 'Diagram could not be rendered').count()).toBe(1);
  expect(await pictures(page).locator('a, [href]').count()).toBe(0);

  const picture = pictures(page).first();
  const light = await picture.innerHTML();
  await button(page, 'Switch to dark mode').click();
  await expect.poll(() => picture.innerHTML()).toContain('#21212c');
  expect(light).not.toContain('#21212c');

  await button(page, 'Copy diagram').first().click();
  await page.getByRole('menuitem', { name: 'Copy PNG' }).click();
  await page.locator('[data-copied]').waitFor();
  const copiedWidth = await page.evaluate(async () => {
    const [item] = await navigator.clipboard.read();
    return (await createImageBitmap(await item!.getType('image/png'))).width;
  });
  expect(copiedWidth).toBe(Math.ceil(Number(await picture.locator('svg').getAttribute('width')) * 2));
  for (const [type, message] of [
    ['png', 'did not decode to an image'],
    ['jpeg', 'must be a base64 PNG data URL'],
  ]) {
    expect(await page.evaluate(`vexel.copyPng('data:image/${type};base64,AAAA')`)).toMatchObject({
      error: { message: expect.stringContaining(message!) },
    });
  }

  for (const [item, text] of [
    ['Copy source', DIAGRAMS.flowchart],
    ['Copy SVG', '<svg'],
  ] as const) {
    await button(page, 'Copy diagram').first().click();
    await page.getByRole('menuitem', { name: item }).click();
    await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toContain(text.trim());
  }

  await picture.click();
  await page.getByRole('dialog').getByText('Composer').waitFor();
});

it('follows the end of a reply when a diagram is lower than its source at first', async () => {
  const [drawn, written] = [gateIn(dir()), gateIn(dir())];
  const diagram = fenced(DIAGRAMS.flowchart);
  const open = `\n\n${markdown(3000)}\n\n${diagram.slice(0, -3)}`;
  const { page } = await startShared({
    // The second picture is already drawn, so it appears immediately after its empty space.
    prompts: [[{ say: diagram }, { gate: drawn.file }, { say: open }, { gate: written.file }, { say: '```' }]],
  });
  await send(page, 'Draw it twice');
  await pictures(page).waitFor();
  drawn.open();
  await page.locator('pre', { hasText: '(Queue)' }).waitFor();
  written.open();
  await pictures(page).nth(1).waitFor();
  await turnEnded(page);
  const conversation = page.getByRole('region', { name: 'Conversation' });
  await expect
    .poll(() => conversation.evaluate((element) => element.scrollHeight - element.clientHeight - element.scrollTop))
    .toBeLessThan(2);
});

it('survives a frame with an endless loop, and keeps the text in place when a diagram appears late', async () => {
  const lines = Array.from({ length: 80 }, (_, index) => `Line ${index}.`).join('\n\n');
  const replies = [fenced(DIAGRAMS.pie), `${fenced(DIAGRAMS.sequence)}\n\n${lines}`];
  const { page } = await startShared({ delayMs: 0, prompts: replies.map((say) => [{ say }]) });
  await send(page, 'One');
  await pictures(page).waitFor();
  await turnEnded(page);
  await page.frames()[1]!.evaluate(() => {
    // This listener comes before the frame's own one, so the frame never answers.
    addEventListener(
      'message',
      () => {
        for (;;);
      },
      true,
    );
  });

  await send(page, 'Two');
  await page.getByText('Line 79.').waitFor();
  await turnEnded(page);
  const read = page.getByText('Line 40.');
  await page.getByText('Line 79.').hover();
  await page.mouse.wheel(0, -200);
  await read.scrollIntoViewIfNeeded();
  await read.hover();
  const place = await read.boundingBox();
  await pictures(page).nth(1).waitFor();
  expect(Math.abs((await read.boundingBox())!.y - place!.y)).toBeLessThan(2);
});
