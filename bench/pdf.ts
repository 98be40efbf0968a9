// How soon a long PDF file shows its first page, against the library that reads and paints it with nothing around it.
import { copyFileSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { observe, untilShown } from './frames';
import { median, type Measurement } from './measurement';
import { turnTo, withSessions } from './panel';

const LONG_PDF = path.join(import.meta.dirname, '../test/fixtures/samples/long.pdf');
const ROUNDS = 12;

/** The library is on the page since the first file was opened. */
const barePage = `
  const bytes = Uint8Array.from(atob('${readFileSync(LONG_PDF, 'base64')}'), (char) => char.charCodeAt(0));
  const start = performance.timeOrigin + performance.now();
  const task = pdfjsLib.getDocument({ data: bytes });
  const page = await (await task.promise).getPage(1);
  const viewport = page.getViewport({ scale: 1 });
  const canvas = document.createElement('canvas');
  Object.assign(canvas, { width: viewport.width, height: viewport.height });
  canvas.style.cssText = 'position: fixed; right: 0; bottom: 0';
  await page.render({ canvas, viewport }).promise;
  document.body.append(canvas);
  let shownAt;
  await frames(() => true, (shown, now) => (shownAt = now));
  canvas.remove();
  await task.destroy();
  return shownAt - start;
`;

const CANVAS = '[aria-label="PDF page"] canvas';

export function benchOpeningPdf(): Promise<Measurement> {
  const names = Array.from({ length: ROUNDS }, (_, index) => `file${index}.pdf`);
  const fill = (folder: string) => names.forEach((name) => copyFileSync(LONG_PDF, path.join(folder, name)));
  return withSessions({ Papers: fill }, async (page) => {
    await turnTo(page, 'Papers');
    await page.getByRole('button', { name: 'Files', exact: true }).click();
    const times: number[] = [];
    const bare: number[] = [];
    for (const name of names) {
      const row = page.locator(`[data-row="${name}"]`);
      await row.hover();
      await page.evaluate(`document.querySelectorAll('${CANVAS}').forEach((canvas) => (canvas.id = 'last'))`);
      await delay(300);
      times.push(await untilShown(page, `document.querySelector('${CANVAS}:not(#last)')`, () => row.click()));
      await delay(300);
      bare.push(await (await observe<number>(page, barePage))());
    }
    return {
      name: 'a click in the tree to the first page of a long PDF',
      unit: 'ms',
      // The first one loads the library.
      value: median(times.slice(1)),
      base: median(bare.slice(1)),
      aim: { ratio: 1.3 },
      note: 'bare: the library opens and paints the same bytes',
    };
  });
}
