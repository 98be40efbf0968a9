// Whether this process was started where windows can be shown, and what an earlier run knew of the displays.
import type { Display, Rectangle } from '../contract';

/** Only on Linux do variables say so; the other systems always have a display. */
export const isDisplayNamed = (): boolean =>
  process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** None when the stored value is damaged: the browser tells of them again as soon as its window is there. */
export const storedDisplays = (value: unknown): Display[] =>
  Array.isArray(value) && value.every(isDisplay) ? value : [];

function isDisplay(value: unknown): value is Display {
  const { bounds, workArea, scaleFactor } = Object(value) as Partial<Record<keyof Display, unknown>>;
  return isRectangle(bounds) && isRectangle(workArea) && Number.isFinite(scaleFactor);
}

function isRectangle(value: unknown): value is Rectangle {
  const { x, y, width, height } = Object(value) as Partial<Record<keyof Rectangle, unknown>>;
  return [x, y, width, height].every(Number.isFinite);
}
