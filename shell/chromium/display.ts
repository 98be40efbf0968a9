// Whether this process can show windows, and the displays that an earlier run has stored.
import type { Display, Rectangle } from '../contract';

/** Only Linux uses variables for this; the other systems always have a display. */
export const isDisplayNamed = (): boolean =>
  process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** Returns no displays if the stored value is damaged, because the browser reports them again when its window opens. */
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
