// Draws the embedded views over the page, each where the main process wants it.
import type { ViewFrame, ViewPlace } from '../../wire';
import { fromBase64 } from '../base64';
import { createOverlay } from '../overlay';
import type { Port } from '../port';

const STYLES = `
  canvas { position: fixed; display: block; background: #fff; }
`;

interface DrawnView {
  host: HTMLElement;
  canvas: HTMLCanvasElement;
}

export function drawViews(port: Port): void {
  const views = new Map<number, DrawnView>();

  port.subscribe('#view', (value) => {
    const { id, bounds } = value as ViewPlace;
    const view = views.get(id);
    if (!bounds || bounds.width === 0 || bounds.height === 0) {
      view?.host.remove();
      views.delete(id);
      return;
    }
    const { canvas } = view ?? open(id);
    const { x, y, width, height } = bounds;
    Object.assign(canvas.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
  });

  function open(id: number): DrawnView {
    const canvas = document.createElement('canvas');
    const view = { canvas, host: createOverlay(canvas, STYLES) };
    views.set(id, view);
    return view;
  }

  port.onFrame = async ({ id, data }: ViewFrame) => {
    const canvas = views.get(id)?.canvas;
    if (!canvas) return;
    const blob = new Blob([fromBase64(data)], { type: 'image/jpeg' });
    const picture = await createImageBitmap(blob);
    Object.assign(canvas, { width: picture.width, height: picture.height });
    canvas.getContext('bitmaprenderer')!.transferFromImageBitmap(picture);
  };
}
