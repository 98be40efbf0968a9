// Tests the user's feedback: a bug report, which must not contain private data, and the rating of a reply.
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { gateIn } from '@/test/doubles/harness/gate';
import { type IngestDouble, startIngest } from '@/test/doubles/ingest/start';
import { beginChats, button, messages, promptField, send, turnEnded, useChats } from './conversation';
import { hasFocus } from './keyboard';

const { dir, start, startShared } = useChats();

let service: IngestDouble;
beforeEach(async () => {
  service = await startIngest(path.join(dir(), 'service'));
});
afterEach(() => service.stop());

const sendReport = (page: Page) => button(page, 'Send report').click();
const failure = (page: Page) => page.getByText('Failed to send the report. Please try again.');
const received = (page: Page) => page.getByText('Your report has been received.');

async function cropScreenshot(page: Page): Promise<void> {
  await button(page, 'Add screenshot').click();
  const { x, y, width, height } = (await page.getByAltText('Captured app window').boundingBox())!;
  await page.mouse.move(x + width / 4, y + height / 4);
  await page.mouse.down();
  await page.mouse.move(x + width / 2, y + height / 2, { steps: 3 });
  await page.mouse.up();
  await button(page, 'Use selection').click();
}

it('sends a bug report with the logs and a part of the window, but without anything that was said', async () => {
  const home = path.join(dir(), 'home');
  const secret = 'marzipan';
  const { page, dataDir } = await start(
    {
      prompts: [
        [
          { think: secret },
          { run: `echo ${secret}` },
          { read: path.join(home, `${secret}.md`) },
          { tool: { name: 'edit', kind: 'edit', input: { [`/${secret}.md`]: secret }, result: { text: secret } } },
          { say: `Here is the ${secret}.` },
        ],
      ],
    },
    { env: service.env },
  );
  writeFileSync(path.join(home, `${secret}.md`), secret);
  await send(page, `Where is the ${secret}?`);
  await button(page, 'Allow once').click();
  await page.getByText(`Here is the ${secret}.`).waitFor();
  await turnEnded(page);
  expect(readFileSync(path.join(dataDir, 'logs/main.log'), 'utf8')).not.toContain(secret);

  await send(page, '/bug it froze');
  await cropScreenshot(page);
  for (const trouble of [{ status: 500 }, { hangUp: true }]) {
    const answer = gateIn(dir());
    service.setScript({ ...trouble, gate: answer.file });
    await sendReport(page);
    await button(page, 'Sending…').waitFor();
    answer.open();
    await failure(page).waitFor();
  }
  service.setScript({});
  await sendReport(page);
  await received(page).waitFor();

  const [report, ...more] = service.envelopes().filter(({ items }) => items[0]?.headers.type === 'feedback');
  expect(more).toEqual([]);
  const [feedback, ...attachments] = report!.items;
  const { sessionId, sessionLogsIncluded } = (feedback!.payload as { tags: Record<string, unknown> }).tags;
  expect(sessionLogsIncluded).toBe(true);
  const names = attachments.map(({ headers }) => headers.filename);
  expect(names.slice(0, 2)).toEqual([`${String(sessionId)}.json`, `${String(sessionId)}.jsonl`]);
  expect(names).toEqual(expect.arrayContaining(['acp.jsonl', 'main.log']));
  expect(names.at(-1)).toBe('screenshot.png');

  const files = attachments.map(({ file }) => readFileSync(path.join(service.dir, file!)));
  const png = files.pop()!;
  const window = await page.evaluate(() => [innerWidth * devicePixelRatio, innerHeight * devicePixelRatio]);
  const size = [png.readUInt32BE(16), png.readUInt32BE(20)];
  size.forEach((length, side) => expect(Math.abs(length - window[side]! / 4)).toBeLessThan(8));
  for (const text of [JSON.stringify(feedback), ...files.map(String)]) {
    expect(text).not.toContain(secret);
    expect(text).not.toContain(home);
  }
});

it('says that a bug report was not sent if the service fails, and keeps its text even after a reload', async () => {
  service.setScript({ status: 500 });
  const { page } = await start({}, { env: service.env });
  await send(page, '/bug it froze');
  await sendReport(page);
  await failure(page).waitFor();
  await expect.poll(() => hasFocus(button(page, 'Send report'))).toBe(true);
  const logs = page.getByRole('checkbox', { name: 'Include session logs' });
  await logs.uncheck();
  await page.reload();
  await button(page, 'Send report').waitFor();
  expect(await logs.isChecked()).toBe(false);
  expect(await page.getByRole('textbox', { name: 'Message' }).inputValue()).toBe('it froze');
  await page.keyboard.press('Escape');
  await button(page, 'Close').click();
  await expect.poll(() => promptField(page).evaluate((field) => field === document.activeElement)).toBe(true);
  expect(await messages(page).count()).toBe(0);
});

it('says before anything is written that there is no service, and keeps the text of a command', async () => {
  const { page } = await startShared();
  const notice = page.getByRole('dialog', { name: "This version can't send feedback" });
  await button(page, 'Send feedback').click();
  await notice.waitFor();
  expect(await notice.getByRole('textbox').count()).toBe(0);
  await page.keyboard.press('Escape');
  await notice.waitFor({ state: 'detached' });
  await send(page, '/bug it froze');
  await notice.waitFor();
  await page.reload();
  expect(await notice.getByRole('textbox').inputValue()).toBe('it froze');
});

it('sends a rating once, keeps the text if the agent refuses it, and shows the rating after a restart', async () => {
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
