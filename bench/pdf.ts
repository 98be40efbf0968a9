// Measures how quickly a long PDF file shows its first page, compared with the PDF library alone.
import { copyFileSync, readFileSync } from 'node:fs';
import path from 'node:path';
import type { Measurement } from './measurement';
import { timeOpening } from './panel';

const LONG_PDF = path.join(import.meta.dirname, '../test/fixtures/samples/long.pdf');
const ROUNDS = 8;

/** The library has been on the page since the first file was opened. */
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

export async function benchOpeningPdf(): Promise<Measurement> {
  const names = Array.from({ length: ROUNDS }, (_, index) => `file${index}.pdf`);
  return {
    ...(await timeOpening({
      names,
      fill: (folder) => names.forEach((name) => copyFileSync(LONG_PDF, path.join(folder, name))),
      isShown: () => `document.querySelector('${CANVAS}:not(#last)')`,
      bare: () => barePage,
      beforeEach: (page) =>
        page.evaluate(`document.querySelectorAll('${CANVAS}').forEach((canvas) => (canvas.id = 'last'))`),
    })),
    name: 'first page after opening a long PDF from the tree',
    aim: { ratio: 1.3 },
    note: 'baseline: the library opens and paints the same bytes',
  };
}
