// What the tests with spoiled input share: the seed, and a window that is watched for any failure.
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { replyTo, send, turnEnded, type useChats } from './conversation';

type Start = ReturnType<typeof useChats>['start'];

export const seed = process.env.VEXEL_TEST_SPOIL === 'all' ? undefined : Number(process.env.VEXEL_TEST_SEED ?? 1);
/** Only ends what hangs, also on a machine that is busy with other tests. */
export const patience = { timeout: seed === undefined ? 600_000 : 180_000 };

/** Starts the application. Whatever its page catches or throws, a row's failure too, fails `expectWhole`. */
export async function startWatched(start: Start) {
  const app = await start();
  const errors: string[] = [];
  app.page.on('pageerror', (error) => errors.push(error.message));
  app.page.on('console', (line) => /caught:|failed:/.test(line.text()) && errors.push(line.text().slice(0, 300)));
  /** Once the page shows this text. */
  async function expectWhole(text: string) {
    await app.page.getByText(text).or(app.page.getByTestId('error-boundary')).first().waitFor(patience);
    expect([...new Set(errors)], text).toEqual([]);
    expect(await app.page.getByText(/^(Something went wrong|This part could not be shown\.)$/).count()).toBe(0);
    expect(app.output().match(/(uncaught|unhandled ?rej|session update failed|RangeError).*/i)?.[0]).toBeUndefined();
  }
  return { ...app, expectWhole };
}

export async function expectReply(page: Page, prompt: string) {
  await send(page, prompt);
  await replyTo(page, prompt).waitFor(patience);
  await turnEnded(page);
}

/** Rows that are out of sight or folded away are not drawn, and so could not fail. */
async function drawEveryRow(page: Page) {
  // Pages lie in pages, and runs in those.
  for (let level = 0; level < 3; level++) {
    await page.evaluate(async () => {
      for (const list of document.querySelectorAll('[style*="contain-intrinsic"]'))
        list.dispatchEvent(new Event('contentvisibilityautostatechange'));
      for (const header of document.querySelectorAll<HTMLElement>('button[aria-expanded="false"]'))
        if (header.textContent.startsWith('Work')) header.click();
      await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
    });
  }
}

/** The chat that is open shows this text, and takes another prompt. */
export async function expectToGoOn({ page, expectWhole }: Awaited<ReturnType<typeof startWatched>>, text: string) {
  await expectWhole(text);
  await expectReply(page, 'After the restart');
  await drawEveryRow(page);
  await expectWhole('After the restart');
}

/** The text of a record, with these members before its own. */
export const framed = (members: object, text: string) =>
  JSON.stringify({ jsonrpc: '2.0', ...members }).slice(0, -1) + (text === '{}' ? '}' : `,${text.slice(1)}`);
