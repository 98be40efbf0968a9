// Fetches the images of an embedded view from the main process, and draws them into the view's canvas.
import type { PictureHead } from '../../viewWire';
import type { Port } from '../port';
import type { DrawnView } from './drawnView';

/** Two, so that one image is fetched while another is being drawn. */
const AT_A_TIME = 2;

export function showPictures(view: DrawnView, port: Port): void {
  let last = 0;

  async function follow(): Promise<void> {
    for (;;) {
      const { head, bytes } = await port.fetchBody(view.place.pictures);
      const { number, ...size } = head as PictureHead;
      // This decodes the image on another thread. An `ImageDecoder` would decode faster, but drawing its result would
      // take 5 ms.
      const image = await createImageBitmap(new Blob(bytes)).catch(() => undefined);
      // Skip this image if a later one was ready first.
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
  // Skip distorted images: after a resize, a few images still arrive that have the old size but report the new one.
  if (Math.abs((image.width / image.height) * (height / width) - 1) >= 0.01) return;
  // Set the size only if it has changed, because setting it clears the canvas.
  if (canvas.width !== image.width) canvas.width = image.width;
  if (canvas.height !== image.height) canvas.height = image.height;
  canvas.style.setProperty('--drawn-width', `${width}px`);
  canvas.style.setProperty('--drawn-height', `${height}px`);
  canvas.getContext('2d', { alpha: false })!.drawImage(image, 0, 0);
}
