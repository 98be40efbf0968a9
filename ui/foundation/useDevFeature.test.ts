// Which accounts get a feature in development outside automated runs.
import { act, cleanup, fireEvent, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { stubBridge } from './session/testing/testSession';
import { useAuthStore } from './stores/authStore';
import { useDevFeature } from './useDevFeature';

vi.mock('@/shared/constants/build', async (original) => ({
  ...(await original()),
  DEV_FEATURE_EMAILS: { 'remote-workspaces': ['staff@example.org'] },
}));
afterEach(cleanup);

it('is on only while the latest read returns a listed account that is signed in', async () => {
  const reads: ((profile: { email: string }) => void)[] = [];
  stubBridge({ getUserProfile: () => new Promise((resolve) => reads.push(resolve)) });
  const answer = (read: number, email: string) => act(async () => reads[read]!({ email }));
  const { result } = renderHook(() => useDevFeature('remote-workspaces'));
  await answer(0, ' Staff@example.org');
  expect(result.current).toBe(true);

  fireEvent.focus(window);
  expect(result.current).toBe(false);
  fireEvent.focus(window);
  await answer(2, 'other@example.org');
  await answer(1, 'staff@example.org');
  expect(result.current).toBe(false);

  fireEvent.focus(window);
  await answer(3, 'staff@example.org');
  act(() => useAuthStore.setState({ status: 'unauthenticated' }));
  expect([result.current, reads.length]).toEqual([false, 4]);
});
