// PDF files in the work panel: long ones, and such as are broken or just being written.
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { beforeEach, expect, it } from 'vitest';
import { ProjectStore } from '@/main/sessions/projectStore';
import { button, send, turnEnded, useChats } from './conversation';

const { dir, start } = useChats();

const SAMPLES = path.join(import.meta.dirname, '../fixtures/samples');
const inProject = (name: string) => path.join(dir(), 'papers', name);

beforeEach(async () => {
  mkdirSync(inProject(''), { recursive: true });
  for (const name of ['long.pdf', 'locked.pdf', 'poster.pdf']) copyFileSync(`${SAMPLES}/${name}`, inProject(name));
  const projects = new ProjectStore(path.join(dir(), 'data/app-data/projects.json'));
  await projects.createProject({ name: 'Papers', folderPath: inProject('') });
});

const pane = (page: Page) => page.locator('[role=tabpanel]:not([inert])');
const view = (page: Page) => pane(page).getByRole('group', { name: 'PDF page' });
const notice = (page: Page) => pane(page).getByText("This PDF can't be previewed here.");
const field = (page: Page, name: string) => pane(page).getByRole('spinbutton', { name });
const line = (page: Page, text: string) => view(page).locator('.textLayer > span', { hasText: text }).first();

/** A file whose pages are these objects. */
const pdfOf = (pages: string) =>
  `%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj 2 0 obj<</Type/Pages${pages}>>endobj trailer<</Root 1 0 R>>`;

async function openFromReply(name: string): Promise<Page> {
  const { page } = await start({ prompts: [[{ say: `See \`${name}\`.` }]] });
  await page.getByRole('tab', { name: 'Code', exact: true }).click();
  await send(page, 'Where?');
  await turnEnded(page);
  await page.getByRole('link', { name }).click();
  return page;
}

async function type(page: Page, name: string, value: string): Promise<void> {
  await field(page, name).fill(value);
  await page.keyboard.press('Enter');
}

it('turns to any page of a long file, draws only those near it, and keeps what is under the pointer while zooming', async () => {
  const page = await openFromReply('long.pdf');
  await line(page, 'Harbour report').waitFor();
  await type(page, 'page number', '120');
  await line(page, 'Section 141').waitFor();
  await view(page).focus();
  await page.keyboard.press('PageDown');
  await expect.poll(() => field(page, 'page number').inputValue()).toBe('121');
  await page.keyboard.press('PageUp');
  await expect.poll(() => field(page, 'page number').inputValue()).toBe('120');
  await expect.poll(() => view(page).locator('canvas').count()).toBeLessThan(5);

  const middle = async () => {
    const box = await line(page, 'Section 141').boundingBox();
    return box ? box.y + box.height / 2 : Number.NaN;
  };
  await line(page, 'Section 141').hover();
  const before = await middle();
  await page.keyboard.down('Control');
  for (let turn = 0; turn < 10; turn++) await page.mouse.wheel(0, -4);
  await page.keyboard.up('Control');
  await expect.poll(() => field(page, 'Zoom level').inputValue()).toBe('149');
  await expect.poll(async () => Math.abs((await middle()) - before)).toBeLessThan(3);

  for (let turn = 0; turn < 2; turn++) {
    await button(page, 'Paged mode').click();
    await expect.poll(() => view(page).locator('canvas').count()).toBe(1);
    await line(page, 'Section 141').waitFor();
    await button(page, 'Continuous scroll mode').click();
    await line(page, 'Section 141').waitFor();
  }
  expect(await field(page, 'page number').inputValue()).toBe('120');
});

it('selects the words that the pointer passes, also where it leaves the line', async () => {
  const page = await openFromReply('long.pdf');
  await type(page, 'Zoom level', '150');
  // The text of the page as it was painted before is only stretched.
  const heading = view(page).locator('[style*="--scale-factor: 1.5"] > span', { hasText: 'Harbour report' });
  await heading.hover();
  const { x, y, width, height } = (await heading.boundingBox())!;
  await page.mouse.move(x + 1, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + width / 2, y + height / 2, { steps: 3 });
  await page.mouse.move(x + width + 60, y + height / 2, { steps: 5 });
  expect(await page.evaluate(() => String(getSelection()))).toBe('Harbour report');
  await page.mouse.up();
});

it('says what it cannot show, and shows it once it is whole', async () => {
  const page = await openFromReply('locked.pdf');
  await notice(page).waitFor();
  const whole = readFileSync(`${SAMPLES}/deck.pdf`);
  writeFileSync(inProject('locked.pdf'), whole);
  await line(page, 'Harbour review').waitFor();
  await button(page, 'Paged mode').click();
  await type(page, 'page number', '5');
  writeFileSync(inProject('locked.pdf'), whole.subarray(0, whole.length / 2));
  await notice(page).waitFor();
  writeFileSync(inProject('locked.pdf'), whole);
  await line(page, 'A web link').waitFor();

  writeFileSync(inProject('locked.pdf'), pdfOf('/Count 1/Kids[(no page)]'));
  await view(page).getByText("Couldn't render this page.").waitFor();
  writeFileSync(inProject('locked.pdf'), pdfOf('/Count 0/Kids[]'));
  await notice(page).waitFor();
  writeFileSync(inProject('locked.pdf'), whole);
  await line(page, 'A web link').waitFor();

  await page.getByRole('button', { name: /^Close locked\.pdf/ }).click();
  await expect.poll(() => page.workers().filter((worker) => worker.url().includes('pdf')).length).toBe(0);
});

it('paints a page that is larger than a canvas can be', async () => {
  const page = await openFromReply('poster.pdf');
  const browser = await page.context().newCDPSession(page);
  await browser.send('Emulation.setDeviceMetricsOverride', {
    width: 0,
    height: 0,
    deviceScaleFactor: 2,
    mobile: false,
  });
  const canvas = view(page).locator('canvas');
  await canvas.waitFor();
  await type(page, 'Zoom level', '500');
  await expect.poll(() => canvas.evaluate(({ style }) => style.width)).toBe('11920px');
  const hasBlack = canvas.evaluate((poster: HTMLCanvasElement) => {
    const small = new OffscreenCanvas(600, 600).getContext('2d')!;
    small.drawImage(poster, 0, 0, 600, 600);
    const pixels = new Uint32Array(small.getImageData(0, 0, 600, 600).data.buffer);
    return pixels.includes(0xff000000);
  });
  expect(await hasBlack).toBe(true);
});
