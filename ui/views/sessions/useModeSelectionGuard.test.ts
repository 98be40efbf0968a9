import { renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import type { SessionMeta } from '@/shared/types/session';
import { useCodeSessionStore as store } from '@/ui/foundation/session/sessionStore';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import { useModeSelectionGuard } from './useModeSelectionGuard';

it('opens the first session if the selected one is gone, but not an archived one', () => {
  const calls = stubBridge();
  const [gone, archived, other] = ['gone', 'archived', 'other'].map(
    (id) => ({ id, archived: id === 'archived', createdAt: '2026-01-01' }) as SessionMeta,
  );
  const { setActiveSession, setDraft } = store.getState();
  setActiveSession('other');
  setDraft('other', 'typed');
  setActiveSession('gone');
  const { rerender } = renderHook((sessions: SessionMeta[]) => useModeSelectionGuard('code', sessions), {
    initialProps: [gone!, archived!, other!],
  });
  expect(calls).toEqual([]);
  rerender([archived!, other!]);
  expect(store.getState().activeSessionId).toBe('other');
  expect(calls).toEqual([['openSession', 'other']]);
});
