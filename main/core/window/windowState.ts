// Remembers the position and size of the main window.
import type { AppWindow, Displays, Rectangle } from '@/shell/contract';

export const DEFAULT_WIDTH = 1280;
export const DEFAULT_HEIGHT = 800;
const MIN_WIDTH = 200;
const MIN_HEIGHT = 200;
const SAVE_DEBOUNCE_MS = 500;

/** The position and size are those of the window when it isn't maximised. */
export interface WindowState extends Rectangle {
  isMaximized: boolean;
}

export interface WindowStateStore {
  get(): unknown;
  set(state: WindowState): Promise<void>;
}

function isWindowState(value: unknown): value is WindowState {
  if (typeof value !== 'object' || value === null) return false;
  const { x, y, width, height, isMaximized } = value as Record<string, unknown>;
  return [x, y, width, height].every((number) => Number.isFinite(number)) && typeof isMaximized === 'boolean';
}

const overlaps = (a: Rectangle, b: Rectangle): boolean =>
  a.x < b.x + b.width && a.x + a.width > b.x && a.y < b.y + b.height && a.y + a.height > b.y;

export class WindowStateController {
  constructor(
    private readonly store: WindowStateStore,
    private readonly displays: Displays,
  ) {}

  /** Returns the stored state, unless it is invalid, tiny, or on a display that no longer exists. */
  getValidState(): WindowState | null {
    const state = this.store.get();
    if (!isWindowState(state) || state.width < MIN_WIDTH || state.height < MIN_HEIGHT) return null;
    const displays = this.displays.getAll();
    // If the displays are unknown, the state can't be checked and is used as it is.
    return displays.length === 0 || displays.some(({ bounds }) => overlaps(state, bounds)) ? state : null;
  }

  attach(window: AppWindow): void {
    let timer: NodeJS.Timeout | undefined;
    const save = () => {
      clearTimeout(timer);
      const { x, y, width, height } = window.getNormalBounds();
      void this.store
        .set({
          x,
          y,
          width: width || DEFAULT_WIDTH,
          height: height || DEFAULT_HEIGHT,
          isMaximized: window.isMaximized(),
        })
        .catch(() => {
          // The user doesn't need to know that the window's position was not stored.
        });
    };
    const saveSoon = () => {
      clearTimeout(timer);
      timer = setTimeout(save, SAVE_DEBOUNCE_MS);
    };
    for (const event of ['resize', 'move', 'maximize', 'unmaximize'] as const) window.on(event, saveSoon);
    window.on('closed', save);
  }
}
