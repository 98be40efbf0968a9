// Fetches the images of an embedded view from the main process, and draws them into the view's canvas.
import type { PictureHead } from '../../viewWire';
import type { Port } from '../port';
import type { DrawnView } from './drawnView';

/** One image is fetched while another is being drawn. */
const AT_A_TIME = 2;
const PNG_START = 0x89;

export function showPictures(view: DrawnView, port: Port): void {
  let last = 0;

  async function follow(): Promise<void> {
    for (;;) {
      const { head, bytes } = await port.fetchBody(view.place.pictures);
      const { number, ...size } = head as PictureHead;
      const image = await decode(bytes[0]!).catch(() => undefined);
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

/** Ten times as fast as `createImageBitmap`. */
async function decode(data: Uint8Array<ArrayBuffer>): Promise<VideoFrame> {
  const decoder = new ImageDecoder({ data, type: data[0] === PNG_START ? 'image/png' : 'image/jpeg' });
  const { image } = await decoder.decode();
  decoder.close();
  return image;
}

function draw(
  canvas: HTMLCanvasElement,
  image: VideoFrame,
  { width, height }: { width: number; height: number },
): void {
  const { displayWidth, displayHeight } = image;
  // After a resize, a few images with the old size still arrive, distorted to the new one.
  if (Math.abs((displayWidth / displayHeight) * (height / width) - 1) >= 0.01) return;
  // Setting the size clears the canvas, even if it stays the same.
  if (canvas.width !== displayWidth) canvas.width = displayWidth;
  if (canvas.height !== displayHeight) canvas.height = displayHeight;
  canvas.style.setProperty('--drawn-width', `${width}px`);
  canvas.style.setProperty('--drawn-height', `${height}px`);
  canvas.getContext('2d', { alpha: false })!.drawImage(image, 0, 0);
}
