// Fetches the images of an embedded view from the main process, and draws them into the view's canvas.
import type { PictureHead } from '../../viewWire';
import type { Port } from '../port';
import type { DrawnView } from './drawnView';

/** One image is fetched while another is being drawn. */
const AT_A_TIME = 2;

export function showPictures(view: DrawnView, port: Port): void {
  let last = 0;

  async function follow(): Promise<void> {
    for (;;) {
      const { head, bytes } = await port.fetchBody(view.place.pictures);
      const { number, ...size } = head as PictureHead;
      // Decodes on another thread. An `ImageDecoder` is faster, but a canvas needs 5 ms to draw one of its frames.
      const image = await createImageBitmap(new Blob(bytes)).catch(() => undefined);
      // A later image may have been faster.
      if (image && number > last) {
        last = number;
        draw(view.canvas, image, size);
      }
      image?.close();
    }
  }

  // The requests end with an error when the view is gone.
  for (let count = 0; count < AT_A_TIME; count += 1) follow().catch(() => {});
}

function draw(
  canvas: HTMLCanvasElement,
  image: ImageBitmap,
  { width, height }: { width: number; height: number },
): void {
  // After a resize, a few images with the old size still arrive, distorted to the new one.
  if (Math.abs((image.width / image.height) * (height / width) - 1) >= 0.01) return;
  // Setting the size clears the canvas, even if it stays the same.
  if (canvas.width !== image.width) canvas.width = image.width;
  if (canvas.height !== image.height) canvas.height = image.height;
  canvas.style.setProperty('--drawn-width', `${width}px`);
  canvas.style.setProperty('--drawn-height', `${height}px`);
  canvas.getContext('2d', { alpha: false })!.drawImage(image, 0, 0);
}
