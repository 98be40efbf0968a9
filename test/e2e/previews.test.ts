// Tests previews in the work panel: documents, slides, and PDF files that may be long, broken or incomplete.
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { gateIn } from '@/test/doubles/harness/gate';
import { button, promptField, send, turnEnded, useChats } from './conversation';
import { watchConsole } from './logs';
import { pane } from './workPanel';

const { dir, startShared } = useChats();
const sample = (name: string) => path.join(import.meta.dirname, '../fixtures/samples', name);

const view = (page: Page) => pane(page).getByRole('group', { name: 'PDF page' });
const notice = (page: Page) => pane(page).getByText("This PDF can't be previewed here.");
const field = (page: Page, name: string) => pane(page).getByRole('spinbutton', { name });
const line = (page: Page, text: string) => view(page).locator('.textLayer > span', { hasText: text }).first();

const pdfWorkers = (page: Page) => page.workers().filter((worker) => worker.url().includes('pdf')).length;

/** Creates a PDF file with these page objects. */
const pdfOf = (pages: string) =>
  `%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj 2 0 obj<</Type/Pages${pages}>>endobj trailer<</Root 1 0 R>>`;

/** For `pdfOf`: a page with this text. */
const pageOf = (text: string) => `/Count 1/Kids[3 0 R]>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 300]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>>>endobj
5 0 obj<</Type/Font/Subtype/Type1/BaseFont/Courier>>endobj
4 0 obj<</Length ${text.length + 35}>>stream
BT /F1 10 Tf 15 TL 20 250 Td ${text} Tj ET
endstream`;

/** Six lines, and a word beside the second one. */
const COLUMNS = pageOf(`${'(The first column) Tj T* '.repeat(6)}110 68 Td (Notice)`);

/** A line of words with wide gaps, and a short last line. */
const JUSTIFIED = pageOf(`[${'(word) -3000 '.repeat(6)}] TJ T* (End.)`);

/** Two rows of a table: a text of two lines, and an amount beside the first one. */
const TABLE = pageOf(
  '(Work) Tj T* (and more) Tj 110 15 Td (12.50) Tj -110 -30 Td (Post) Tj T* (and fax) Tj 110 15 Td (7.15)',
);

/** Copies a sample to the folder where chats work, and opens it through its name in a reply. */
async function openFromReply(name: string): Promise<{ page: Page; file: string }> {
  const { page, home } = await startShared({ prompts: [[{ say: `See \`${name}\`.` }]] });
  const file = path.join(home, name);
  copyFileSync(sample(name), file);
  await send(page, 'Where?');
  await turnEnded(page);
  await page.getByRole('link', { name }).click();
  return { page, file };
}

async function type(page: Page, name: string, value: string): Promise<void> {
  await field(page, name).fill(value);
  await page.keyboard.press('Enter');
}

/** React continues its work with empty messages. This holds them back until `release` is called. */
const holdReact = (page: Page) =>
  page.evaluateHandle(() => {
    const { postMessage } = MessagePort.prototype;
    const held: (() => void)[] = [];
    MessagePort.prototype.postMessage = function (...message: unknown[]) {
      const post = () => Reflect.apply(postMessage, this, message);
      if (message[0] === null) held.push(post);
      else post();
    };
    return {
      release() {
        MessagePort.prototype.postMessage = postMessage;
        for (const post of held) post();
      },
    };
  });

it('shows a document that a Markdown file links to, and recovers after the file was incomplete', async () => {
  const gate = gateIn(dir());
  const { page, home } = await startShared({
    prompts: [[{ say: 'It is in `docs/notes.md`.' }, { gate: gate.file }]],
  });
  const inHome = (name: string) => path.join(home, name);
  mkdirSync(inHome('docs'));
  writeFileSync(inHome('docs/notes.md'), 'See [the report](../report.docx#top).\n\n![Dusk](dusk.png)\n');
  copyFileSync(sample('gradient.png'), inHome('docs/dusk.png'));
  copyFileSync(sample('report.docx'), inHome('report.docx'));
  const widthOf = (image: string) =>
    pane(page)
      .getByAltText(image)
      .evaluate((element: HTMLImageElement) => element.naturalWidth);

  await send(page, 'Where?');
  // End the turn while the mouse button is down. The link is drawn again at that moment, but the click must still open
  // it.
  const link = page.getByRole('link', { name: 'docs/notes.md' });
  await link.hover();
  await page.mouse.down();
  gate.open();
  await link.locator('span').waitFor({ state: 'detached' });
  await page.mouse.up();
  await expect.poll(() => widthOf('Dusk')).toBe(120);
  await pane(page).getByRole('link', { name: 'the report' }).click();
  await pane(page).getByText('Last line of the crane text.').waitFor();
  expect(await widthOf('A gradient')).toBe(120);

  writeFileSync(inHome('report.docx'), readFileSync(sample('report.docx')).subarray(0, 4000));
  await pane(page).getByText("This document can't be previewed here.").waitFor();
  copyFileSync(sample('formula.docx'), inHome('report.docx'));
  await pane(page).getByText('$a+b=c$').waitFor();
});

it.each(['report.docx', 'report.pdf'])(
  'selects only the text of %s with Ctrl+A after a click into it',
  async (name) => {
    const { page } = await openFromReply(name);
    // The second click is on selected text.
    for (let time = 0; time < 2; time++) {
      await pane(page).getByText('Harbour report').click();
      await page.keyboard.press('Control+a');
      expect(await page.evaluate(() => getSelection()!.toString())).toMatch(/^Harbour report/);
    }
  },
);

it('quotes a whole Markdown file in the prompt after Ctrl+A', async () => {
  const { page, home } = await startShared({ prompts: [[{ say: 'See `plan.md`.' }]] });
  writeFileSync(path.join(home, 'plan.md'), '# Plan\n\nBuild the quay.\n');
  await send(page, 'Where?');
  await turnEnded(page);
  await page.getByRole('link', { name: 'plan.md' }).click();
  const text = pane(page).getByText('Build the quay.');
  await text.click();
  await page.keyboard.press('Control+a');
  await text.click({ button: 'right' });
  // Tests can't see the content of this menu. Its last item is “Copy to chat”.
  await page.locator('html > div').waitFor({ state: 'attached' });
  for (const key of ['ArrowUp', 'Enter']) await page.keyboard.press(key);
  await expect.poll(() => promptField(page).textContent()).toMatch(/> Plan.*> Build the quay\./);
});

it('opens any page of a long file, draws only nearby pages, and zooms around the pointer', async () => {
  const { page } = await openFromReply('long.pdf');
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

it('selects the text under the pointer, even after the pointer has left the line', async () => {
  const { page } = await openFromReply('long.pdf');
  await type(page, 'Zoom level', '150');
  // Wait for the new text layer: the previous one is only stretched.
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

it('selects the line beside which the button was pressed, and not the last one of the page', async () => {
  const { page } = await openFromReply('long.pdf');
  const heading = line(page, 'Harbour report');
  await heading.hover();
  const { x, y, width, height } = (await heading.boundingBox())!;
  for (const start of [x - 4, x - 30]) {
    await page.mouse.move(start, y + height / 2);
    await page.mouse.down();
    await page.mouse.move(x + width / 2, y + height / 2, { steps: 3 });
    // Back to where the selection began, so that it is empty for a moment.
    await page.mouse.move(x + 1, y + height / 2);
    await page.mouse.move(x + 1, y + height / 2 + 1);
    await page.mouse.move(x + width - 1, y + height / 2, { steps: 3 });
    await page.mouse.up();
    expect(await page.evaluate(() => String(getSelection()))).toBe('Harbour report');
  }
  await page.mouse.click(x - 4, y + height / 2);
  await page.keyboard.down('Shift');
  await page.mouse.click(x + width - 1, y + height / 2);
  await page.keyboard.up('Shift');
  expect(await page.evaluate(() => String(getSelection()))).toBe('Harbour report');
});

it('selects a short line beside which the pointer ends or begins, even without touching it', async () => {
  const { page } = await openFromReply('long.pdf');
  const first = (await line(page, 'Literal').boundingBox())!;
  const last = (await line(page, 'Lists').boundingBox())!;
  const ends = [
    [first.x + 1, first.y + first.height / 2],
    [last.x + last.width + 40, last.y + last.height / 2],
  ] as const;
  for (const [from, to] of [ends, ends.toReversed()]) {
    await page.mouse.move(...from!);
    await page.mouse.down();
    // Around the short line's text.
    await page.mouse.move(ends[1][0], ends[0][1], { steps: 5 });
    await page.mouse.move(...to!, { steps: 5 });
    await page.mouse.up();
    expect(await page.evaluate(() => String(getSelection()))).toMatch(/^Literal[^]*\nLists$/);
  }
});

it('selects the short last line of justified text, beside which the pointer begins', async () => {
  const { page, file } = await openFromReply('long.pdf');
  writeFileSync(file, pdfOf(JUSTIFIED));
  const end = (await line(page, 'End.').boundingBox())!;
  const first = (await line(page, 'word').boundingBox())!;
  await page.mouse.move(end.x + 200, end.y + end.height / 2);
  await page.mouse.down();
  await page.mouse.move(first.x + 1, first.y + first.height / 2, { steps: 5 });
  await page.mouse.up();
  expect(await page.evaluate(() => String(getSelection()))).toMatch(/^word[^]*\nEnd\.$/);
});

it('selects the last amount of a table beside which the pointer ends, even if the text before it ends further down', async () => {
  const { page, file } = await openFromReply('long.pdf');
  writeFileSync(file, pdfOf(TABLE));
  const first = (await line(page, 'Work').boundingBox())!;
  const last = (await line(page, '7.15').boundingBox())!;
  await page.mouse.move(first.x + 1, first.y + first.height / 2);
  await page.mouse.down();
  await page.mouse.move(first.x + first.width - 1, first.y + first.height / 2, { steps: 3 });
  // So quickly that the pointer touches no other text.
  for (const distance of [9, 8]) await page.mouse.move(last.x + last.width + distance, last.y + last.height / 2);
  await page.mouse.up();
  expect(await page.evaluate(() => String(getSelection()))).toMatch(/^Work[^]*7\.15$/);
});

it('selects no text of another column, and the last letter of a line even if it is very narrow', async () => {
  const { page, file } = await openFromReply('long.pdf');
  writeFileSync(file, pdfOf(COLUMNS));
  const select = async (fromX: number, fromY: number, toX: number, toY: number) => {
    await page.mouse.move(fromX, fromY);
    await page.mouse.down();
    await page.mouse.move(toX, toY, { steps: 5 });
    await page.mouse.up();
    return page.evaluate(() => String(getSelection()));
  };
  const word = (await line(page, 'Notice').boundingBox())!;
  const [x, y] = [word.x - 3, word.y - 3];
  expect(await select(x, y, word.x + word.width - 1, word.y + word.height / 2)).toBe('Notice');
  expect(await select(x, y, x - 1, y + 60)).toBe('Notice');

  const text = 'The first column';
  const last = (await view(page).getByText(text).last().boundingBox())!;
  const beside = (await view(page).boundingBox())!;
  expect(await select(last.x + 1, last.y + 5, beside.x + beside.width - 20, last.y + 5)).toBe(text);
  await page.mouse.click(beside.x + beside.width - 20, beside.y + beside.height - 20);
  expect(await page.evaluate(() => String(getSelection()))).toBe('');

  await type(page, 'Zoom level', '20');
  const narrow = view(page).locator('[style*="--scale-factor: 0.2"] > span', { hasText: text });
  const { x: start, width, ...place } = (await narrow.first().boundingBox())!;
  const middle = place.y + place.height / 2;
  expect(await select(start + width + 3, middle, start, middle)).toBe(text);
});

it('selects the text of a slide under the pointer, even after the pointer has left the line', async () => {
  const { page } = await openFromReply('deck.pptx');
  await button(page, 'Paged mode').click();
  await type(page, 'Zoom level', '30');
  await type(page, 'slide number', '2');
  const point = pane(page).locator('[data-ooxml-selection-run]', { hasText: 'Nested point' });
  const { x, y, width, height } = (await point.boundingBox())!;
  await page.mouse.move(x + 1, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + width / 2, y + height / 2, { steps: 3 });
  await page.mouse.move(x + width + 60, y + height, { steps: 5 });
  expect(await page.evaluate(() => String(getSelection()))).toBe('Nested point');
  await page.mouse.up();
});

it('provides the text of the slides on screen to a screen reader', async () => {
  const { page } = await openFromReply('deck.pptx');
  const text = () => pane(page).getByRole('group', { name: 'Slide' }).ariaSnapshot();
  await expect.poll(text).toContain('Harbour review A sample deck');
  await button(page, 'Paged mode').click();
  await button(page, 'Next slide').click();
  await expect.poll(text).toContain('Bullets and a picture First point');
  expect(await text()).not.toContain('Harbour review');
});

it('copies the paragraphs and tables of slides', async () => {
  const { page } = await openFromReply('deck.pptx');
  const slide = pane(page).getByRole('group', { name: 'Slide' });
  const copied = () =>
    slide.evaluate((stage) => {
      getSelection()!.selectAllChildren(stage);
      const clipboardData = new DataTransfer();
      stage.dispatchEvent(new ClipboardEvent('copy', { clipboardData }));
      return ['text/plain', 'text/html'].map((type) => clipboardData.getData(type));
    });
  await button(page, 'Paged mode').click();
  await type(page, 'slide number', '2');
  await slide.click();
  const points = 'First point, long enough that it has to wrap to a second line in its box\nNested point\nNumbered';
  await expect.poll(copied).toEqual([`Bullets and a picture\n${points}\nRounded\n2`, '']);
  await type(page, 'slide number', '3');
  const rows = [
    ['Item', 'Count', 'Remark'],
    ['crane', '12', 'new'],
    ['merged', '', 'end'],
  ];
  const table = rows.map((cells) => `<tr>${cells.map((cell) => `<td><div>${cell}</div></td>`).join('')}</tr>`);
  await expect
    .poll(copied)
    .toEqual([
      ['A table', ...rows.map((cells) => cells.join('\t')), '3'].join('\n'),
      `<div>A table</div><table>${table.join('')}</table><div>3</div>`,
    ]);
});

it('ends all animations of slides when their tab is closed, because they would keep the slides in memory', async () => {
  const { page } = await openFromReply('deck.pptx');
  await pane(page).locator('[data-ooxml-selection-run]').first().waitFor();
  const animations = await page.evaluateHandle(() => document.getAnimations());
  await button(page, 'Close deck.pptx').click();
  const running = () => animations.evaluate((all) => all.filter(({ playState }) => playState === 'running').length);
  await expect.poll(running).toBe(0);
});

it('hides a slide until it has been drawn, also if its canvas showed another one before', async () => {
  const { page } = await openFromReply('deck.pptx');
  const text = (slide: number) => pane(page).locator(`[data-slide-index="${slide - 1}"] [data-ooxml-selection-run]`);
  await button(page, 'Paged mode').click();
  await text(1).first().waitFor();
  const seen = await page.evaluateHandle(() => {
    const visibilities: string[] = [];
    new MutationObserver((changes) => {
      const added = changes.flatMap(({ addedNodes }) => [...addedNodes]).filter((node) => node instanceof Element);
      const canvases = added.flatMap((element) => [...element.querySelectorAll('canvas')]);
      // First let the application react to the same change.
      queueMicrotask(() => visibilities.push(...canvases.map((canvas) => getComputedStyle(canvas).visibility)));
    }).observe(document.body, { childList: true, subtree: true });
    return visibilities;
  });
  await button(page, 'Continuous scroll mode').click();
  await text(1).first().waitFor();
  await type(page, 'slide number', '5');
  await text(5).first().waitFor();
  expect(new Set(await seen.jsonValue())).toEqual(new Set(['hidden']));
});

it('selects the titles of a table with its rows, and sorts the table only after a click on a title', async () => {
  const { page } = await openFromReply('sales.xlsx');
  const titles = pane(page).getByRole('columnheader');
  const drag = async (start: number, end: number, y: number, endY = y): Promise<void> => {
    await page.mouse.move(start, y);
    await page.mouse.down();
    await page.mouse.move(end, endY, { steps: 5 });
    await page.mouse.up();
  };
  const select = async (from: Locator, to: Locator): Promise<string> => {
    const [start, end] = [(await from.boundingBox())!, (await to.boundingBox())!];
    await drag(start.x + 2, end.x + end.width - 12, start.y + 10, end.y + 10);
    return page.evaluate(() => String(getSelection()));
  };
  expect(await select(titles.nth(0), titles.nth(0))).toBe('Region');
  expect(await select(titles.nth(4), pane(page).getByRole('cell').first())).toBe('Twice\tShare\nNorth');
  expect(await pane(page).locator('[aria-sort]').count()).toBe(0);
  // The hand isn't steady, and the pointer moves over the edge of a letter.
  const { x, y } = (await titles.nth(0).boundingBox())!;
  await drag(x + 14, x + 18, y + 14);
  await pane(page).locator('[aria-sort=ascending]').waitFor();
  await page.keyboard.press('Enter');
  await pane(page).locator('[aria-sort=descending]').waitFor();
});

it('says what it cannot show, and shows the file once it is complete', async () => {
  const { page, file } = await openFromReply('locked.pdf');
  await notice(page).waitFor();
  const whole = readFileSync(sample('deck.pdf'));
  writeFileSync(file, whole);
  await line(page, 'Harbour review').waitFor();
  await button(page, 'Paged mode').click();
  await type(page, 'page number', '5');
  writeFileSync(file, whole.subarray(0, whole.length / 2));
  await notice(page).waitFor();
  writeFileSync(file, whole);
  await line(page, 'A web link').waitFor();

  writeFileSync(file, pdfOf('/Count 1/Kids[(no page)]'));
  await view(page).getByText("Couldn't render this page.").waitFor();
  // On a busy machine, React may remove a page only after its document's worker has ended.
  const react = await holdReact(page);
  writeFileSync(file, pdfOf('/Count 0/Kids[]'));
  await expect.poll(() => pdfWorkers(page)).toBe(0);
  await react.evaluate((held) => held.release());
  await notice(page).waitFor();
  writeFileSync(file, whole);
  await line(page, 'A web link').waitFor();

  await page.getByRole('button', { name: /^Close locked\.pdf/ }).click();
  await expect.poll(() => pdfWorkers(page)).toBe(0);
});

it('causes no error if a PDF file is closed before it has been read', async () => {
  const { page, home } = await startShared({ prompts: [[{ say: 'See `report.pdf`.' }]] });
  copyFileSync(sample('report.pdf'), path.join(home, 'report.pdf'));
  await send(page, 'Where?');
  await turnEnded(page);
  const troubles = watchConsole(page);
  await page.evaluate(() => {
    new MutationObserver((_changes, observer) => {
      if (!document.querySelector('[aria-label="page number"]')) return;
      observer.disconnect();
      document.querySelector<HTMLElement>('[aria-label^="Close report.pdf"]')!.click();
    }).observe(document.body, { childList: true, subtree: true });
  });
  const worker = page.waitForEvent('worker');
  await page.getByRole('link', { name: 'report.pdf' }).click();
  await worker;
  await expect.poll(() => pdfWorkers(page)).toBe(0);
  expect(troubles()).toEqual([]);
});

it('draws a page that is larger than the largest canvas', async () => {
  const { page } = await openFromReply('poster.pdf');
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

it('returns to the place in a file after another session was on the screen', async () => {
  const { page, home } = await startShared({ prompts: [[{ say: 'See `plan.md`, `sales.csv` and `long.pdf`.' }]] });
  const steps = Array.from({ length: 300 }, (_, index) => `Step ${index + 1} takes a while.`);
  const explained = steps.map((step, index) => `${step}${' Wait.'.repeat(index)}`);
  writeFileSync(path.join(home, 'plan.md'), explained.join('\n\n'));
  writeFileSync(path.join(home, 'sales.csv'), ['Step,Cost', ...steps.map((step) => `${step},0`)].join('\n'));
  copyFileSync(sample('long.pdf'), path.join(home, 'long.pdf'));
  await send(page, 'Where?');
  await turnEnded(page);
  for (const [name, text] of [
    ['plan.md', 'Step 150 '],
    ['sales.csv', 'Step 150 '],
    ['long.pdf', 'Section 141'],
  ] as const) {
    await page.getByRole('link', { name }).click();
    if (name === 'long.pdf') await type(page, 'page number', '120');
    const read = pane(page).getByText(text).first();
    const top = async () => Math.round((await read.boundingBox())?.y ?? -1);
    await read.evaluate((element) => element.scrollIntoView({ block: 'center' }));
    const before = await top();
    await page.getByRole('tab', { name: 'Code', exact: true }).click();
    await read.waitFor({ state: 'detached' });
    await page.getByRole('tab', { name: 'Chat', exact: true }).click();
    await expect.poll(top).toBe(before);
  }
});
