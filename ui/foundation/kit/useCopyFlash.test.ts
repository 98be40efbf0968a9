import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { CHECK_RESET_MS, useCopyFlash } from './useCopyFlash';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('shows only the result of the latest copy, and only for a moment', async () => {
  const { result } = renderHook(useCopyFlash);
  let finishFirst = (): void => undefined;
  const first = new Promise<void>((resolve) => (finishFirst = resolve));
  await act(async () => {
    void result.current.runAndFlash(() => first);
    await result.current.runAndFlash(() => Promise.reject(new Error('no clipboard')));
    finishFirst();
  });
  expect(result.current.copied).toBe(false);

  await act(() => result.current.runAndFlash(async () => undefined));
  expect(result.current.copied).toBe(true);
  act(() => void vi.advanceTimersByTime(CHECK_RESET_MS));
  expect([result.current.copied, result.current.hasCopied]).toEqual([false, true]);
});
