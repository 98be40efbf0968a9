// The common parts of the tests with invalid input: the seed, and a window that is watched for failures.
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { replyTo, send, turnEnded, type useChats } from './conversation';

type Start = ReturnType<typeof useChats>['start'];

export const seed = process.env.VEXEL_TEST_SPOIL === 'all' ? undefined : Number(process.env.VEXEL_TEST_SEED ?? 1);
/** So long that only a test that hangs reaches it, even on a machine that is busy with other tests. */
const hangTimeout = { timeout: seed === undefined ? 600_000 : 180_000 };

/** Starts the application. `expectWhole` fails if the page has caught or thrown any error, even in a single row. */
export async function startWatched(start: Start) {
  const app = await start();
  const errors: string[] = [];
  app.page.on('pageerror', (error) => errors.push(error.message));
  app.page.on('console', (line) => /caught:|failed:/.test(line.text()) && errors.push(line.text().slice(0, 300)));
  /** Waits until the page shows this text, and then checks for errors. */
  async function expectWhole(text: string) {
    await app.page.getByText(text).or(app.page.getByTestId('error-boundary')).first().waitFor(hangTimeout);
    expect([...new Set(errors)], text).toEqual([]);
    expect(await app.page.getByText(/^(Something went wrong|This part could not be shown\.)$/).count()).toBe(0);
    expect(app.output().match(/(uncaught|unhandled ?rej|session update failed|RangeError).*/i)?.[0]).toBeUndefined();
  }
  return { ...app, expectWhole };
}

export async function expectReply(page: Page, prompt: string) {
  await send(page, prompt);
  await replyTo(page, prompt).waitFor(hangTimeout);
  await turnEnded(page);
}

/** Renders all rows, because rows that are out of view or collapsed couldn't fail otherwise. */
async function renderEveryRow(page: Page) {
  // Groups of messages contain other groups, and those contain collapsed work.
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

/** Checks that the open chat shows this text and accepts another prompt. */
export async function expectToContinue({ page, expectWhole }: Awaited<ReturnType<typeof startWatched>>, text: string) {
  await expectWhole(text);
  await expectReply(page, 'After the restart');
  await renderEveryRow(page);
  await expectWhole('After the restart');
}

/** Returns the JSON text of an object with additional fields at its start. */
export const framed = (members: object, text: string) =>
  JSON.stringify({ jsonrpc: '2.0', ...members }).slice(0, -1) + (text === '{}' ? '}' : `,${text.slice(1)}`);
