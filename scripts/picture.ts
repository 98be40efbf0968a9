// Lets the scripted agent work in the real window, which needs no display, and prints the conversation. Also takes a
// picture of the window and writes it to the given file. The README uses the same picture.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { launch } from '@/test/e2e/application';
import { allowChanges, button, send, storedSessions, turnEnded } from '@/test/e2e/conversation';
import { provideDemoData } from './demoData';

const SIZE = { width: 1280, height: 800 };
const PROMPT = 'Take gift cards off the cart’s total';
const SPEAKERS = { user: 'You:   ', assistant: 'Agent: ', tool: '       ' };

async function takePicture(page: Page, file: string): Promise<void> {
  await page.getByText('giftCardValue(cart)').last().waitFor();
  await page.getByText('"docs/vouchers.md"').waitFor();
  await page.mouse.move(0, 0);
  const browser = await page.context().newCDPSession(page);
  await browser.send('Emulation.setDeviceMetricsOverride', { ...SIZE, deviceScaleFactor: 2, mobile: false });
  await page.waitForTimeout(1000);
  const format = file.endsWith('.png') ? 'png' : 'webp';
  const { data } = await browser.send('Page.captureScreenshot', { format, quality: 75 });
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, Buffer.from(data, 'base64'));
}

const dir = mkdtempSync(path.join(tmpdir(), 'vexel-'));
process.on('exit', () => rmSync(dir, { recursive: true, force: true }));
const dataDir = path.join(dir, 'data/app-data');
mkdirSync(dataDir, { recursive: true });
await provideDemoData({ home: path.join(dir, 'home'), dataDir });
const script = JSON.stringify({ delayMs: 0, prompts: ['change files'] });
const launched = launch({ dir, env: { VEXEL_SCRIPT: script, VEXEL_E2E: undefined } });
const quit = () => launched.then((app) => app.quit()).catch(() => {});
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const)
  process.once(signal, () => void quit().then(() => process.exit(1)));
try {
  const app = await launched.catch((error: Error) => {
    // The message contains what the application printed, and a stack trace would hide that.
    console.error(error.message);
    process.exit(1);
  });
  const { page } = app;
  await page.getByRole('tab', { name: 'Code', exact: true }).click();
  await button(page, 'New session in Shop').click();
  await send(page, PROMPT);
  await allowChanges(page, 'src/giftCards.ts', 'src/cart.ts');
  await takePicture(page, process.argv[2]!);
  await allowChanges(page, 'docs/vouchers.md', 'src/legacy/receipt.ts');
  await turnEnded(page);
  await quit();
  for (const { role, content } of storedSessions(app).find(({ title }) => title === PROMPT)!.messages)
    if (content) console.log(SPEAKERS[role] + content.split('\n')[0]);
} finally {
  await quit();
}
