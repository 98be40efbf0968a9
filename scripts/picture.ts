// Takes the picture of the README: the real window with the demo's data, in the middle of a piece of work.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { launch } from '@/test/e2e/application';
import { button, send } from '@/test/e2e/conversation';
import { provideDemoData } from './demoData.mjs';

const PICTURE = fileURLToPath(new URL('../docs/window.webp', import.meta.url));

const SIZE = { width: 1280, height: 800 };

const dir = mkdtempSync(path.join(tmpdir(), 'vexel-'));
const dataDir = path.join(dir, 'data/app-data');
mkdirSync(dataDir, { recursive: true });
provideDemoData({ home: path.join(dir, 'home'), dataDir });
const script = JSON.stringify({ delayMs: 0, prompts: ['change files'] });
const app = await launch({ dir, env: { VEXEL_SCRIPT: script, VEXEL_E2E: undefined } });
try {
  const { page } = app;
  await page.getByRole('tab', { name: 'Code', exact: true }).click();
  await button(page, 'New session in Shop').click();
  await send(page, 'Take gift cards off the cart’s total');
  for (const file of ['cart', 'giftCards']) {
    await page.getByText(`"src/${file}.ts"`).waitFor();
    await button(page, 'Allow once').click();
  }
  await page.getByText('giftCardValue(cart)').last().waitFor();
  await page.getByText('"src/money.ts"').waitFor();
  await button(page, 'Switch to inline view').click();
  await page.mouse.move(0, 0);

  const browser = await page.context().newCDPSession(page);
  await browser.send('Emulation.setDeviceMetricsOverride', { ...SIZE, deviceScaleFactor: 2, mobile: false });
  await page.waitForTimeout(1000);
  const { data } = await browser.send('Page.captureScreenshot', { format: 'webp', quality: 75 });
  writeFileSync(PICTURE, Buffer.from(data, 'base64'));
} finally {
  await app.quit();
  rmSync(dir, { recursive: true, force: true });
}
