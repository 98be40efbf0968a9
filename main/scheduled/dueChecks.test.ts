import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ScheduledRunTicker } from './dueChecks';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('ticks every 30 s, even after failures, but not during a running check or after it was disposed', async () => {
  let finish = () => {};
  const check = vi.fn(() => Promise.reject<void>(new Error('disk')));
  const onGap = vi.fn();
  const ticker = new ScheduledRunTicker(check, onGap);
  ticker.start();
  ticker.start();
  expect(check).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(check).toHaveBeenCalledTimes(2);

  check.mockReturnValueOnce(new Promise((resolve) => (finish = resolve)));
  await vi.advanceTimersByTimeAsync(90_000);
  expect(check).toHaveBeenCalledTimes(3);
  finish();
  expect(onGap).not.toHaveBeenCalled();
  vi.setSystemTime(Date.now() + 3_600_000);
  await vi.advanceTimersByTimeAsync(30_000);
  expect([check.mock.calls.length, onGap.mock.calls]).toEqual([4, [[3_630_000]]]);

  ticker.dispose();
  ticker.start();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(check).toHaveBeenCalledTimes(4);
});
