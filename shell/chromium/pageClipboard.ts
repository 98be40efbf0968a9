// Writes to the desktop's clipboard with the help of the window's page.
import type { Clip } from '../viewWire';
import type { Session } from './connection';
import { toBase64 } from './pageStream';

const WRITE_PNG = `async (base64) => {
  const text = atob(base64);
  const png = new Blob([new Uint8Array(text.length).map((_, at) => text.charCodeAt(at))], { type: 'image/png' });
  try {
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': png })]);
    return true;
  } catch (error) {
    if (error.name === 'DataError') return false;
    throw error;
  }
}`;

const WRITE_CLIP = `(clip) => {
  const blobs = Object.entries(clip).map(([type, text]) => [type, new Blob([text], { type })]);
  return navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))]);
}`;

export async function copyClip(page: Session, clip: Clip): Promise<void> {
  await run(page, 'text', `(${WRITE_CLIP})(${JSON.stringify(clip)})`);
}

/** Returns false if the bytes aren't a PNG image. */
export async function copyPng(page: Session, png: Uint8Array): Promise<boolean> {
  return (await run(page, 'image', `(${WRITE_PNG})("${toBase64(png)}")`)) === true;
}

/** Chromium allows access to the clipboard only if the page has the focus and the user has just interacted with it. */
async function run(page: Session, what: string, expression: string): Promise<unknown> {
  await page.send('Emulation.setFocusEmulationEnabled', { enabled: true });
  try {
    const answer = await page.send('Runtime.evaluate', { expression, userGesture: true, awaitPromise: true });
    if (answer.exceptionDetails) throw new Error(`The ${what} could not be copied.`);
    return (answer.result as { value?: unknown }).value;
  } finally {
    page.tell('Emulation.setFocusEmulationEnabled', { enabled: false });
  }
}
