import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { fakeWindow } from '@/test/support/fakeWindow';
import { WindowStateController } from './windowState';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const displays = {
  getAll: () =>
    [0, 1600].map((x) => ({
      bounds: { x, y: 0, width: 1600, height: 1000 },
      workArea: { x, y: 0, width: 1600, height: 1000 },
      scaleFactor: 1,
    })),
};
const stored = { x: 10, y: 20, width: 900, height: 700, isMaximized: true };

it.each([
  ['that is unchanged', {}, true],
  ['with one pixel on the second display', { x: 3199, y: 999 }, true],
  ['with one pixel on the left display', { x: -899 }, true],
  ['beyond the right edge', { x: 3200 }, false],
  ['to the left of every display', { x: -900 }, false],
  ['that is too narrow', { width: 199 }, false],
  ['that is too low', { height: 199 }, false],
  ['with invalid types', { isMaximized: 'yes' }, false],
])('restores a state %s: %j %s', (_name, change, isUsed) => {
  const state = { ...stored, ...change };
  const controller = new WindowStateController({ get: () => state, set: async () => {} }, displays);
  expect(controller.getValidState()).toEqual(isUsed ? state : null);
});

it('restores a state if the displays are unknown', () => {
  const controller = new WindowStateController({ get: () => stored, set: async () => {} }, { getAll: () => [] });
  expect(controller.getValidState()).toEqual(stored);
});

it('stores the position once the window stops moving, and immediately when it closes', () => {
  const set = vi.fn(async () => {});
  const bounds = { x: 1, y: 2, width: 0, height: 0 };
  const window = fakeWindow({ getNormalBounds: () => bounds, isMaximized: () => false }, {});
  new WindowStateController({ get: () => undefined, set }, displays).attach(window);
  window.raise('move');
  vi.advanceTimersByTime(499);
  window.raise('resize');
  vi.advanceTimersByTime(499);
  expect(set).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(set).toHaveBeenCalledExactlyOnceWith({ x: 1, y: 2, width: 1280, height: 800, isMaximized: false });
  window.raise('maximize');
  window.raise('closed');
  vi.advanceTimersByTime(1000);
  expect(set).toHaveBeenCalledTimes(2);
});
