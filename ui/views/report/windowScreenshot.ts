// Captures the window, including the embedded views over the page, and crops images.
import type { PercentCrop } from 'react-image-crop';
import { ipc } from '@/ui/foundation/ipc';

async function loadImage(dataUrl: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.src = dataUrl;
  await image.decode().catch((cause: unknown) => {
    throw new Error('screenshot decode failed', { cause });
  });
  return image;
}

/** Creates an empty canvas to draw on. */
function startPicture(width: number, height: number): CanvasRenderingContext2D {
  const context = Object.assign(document.createElement('canvas'), { width, height }).getContext('2d');
  if (!context) throw new Error('screenshot canvas unavailable');
  return context;
}

/** Returns the whole window as a PNG data URL. */
export async function captureWindowScreenshot(): Promise<string> {
  const capture = await ipc.captureWindowScreenshot();
  if (!capture) throw new Error('window unavailable');
  const { main, contentSize, browserViews } = capture;
  if (browserViews.length === 0) return main;
  const [page, ...views] = await Promise.all([main, ...browserViews.map(({ dataUrl }) => dataUrl)].map(loadImage));
  const { naturalWidth, naturalHeight } = page!;
  const picture = startPicture(naturalWidth, naturalHeight);
  picture.drawImage(page!, 0, 0);
  const [scaleX, scaleY] = [naturalWidth / contentSize.width, naturalHeight / contentSize.height];
  browserViews.forEach(({ bounds: { x, y, width, height } }, index) =>
    picture.drawImage(views[index]!, x * scaleX, y * scaleY, width * scaleX, height * scaleY),
  );
  return picture.canvas.toDataURL('image/png');
}

/** Returns a part of an image as a PNG data URL, in the image's own resolution. */
export function cropImage(image: HTMLImageElement, { x, y, width, height }: PercentCrop): string {
  const [left, right] = [x, x + width].map((edge) => Math.round((edge / 100) * image.naturalWidth)) as [number, number];
  const [top, bottom] = [y, y + height].map((edge) => Math.round((edge / 100) * image.naturalHeight)) as [
    number,
    number,
  ];
  const picture = startPicture(Math.max(1, right - left), Math.max(1, bottom - top));
  picture.drawImage(image, -left, -top);
  return picture.canvas.toDataURL('image/png');
}
