import { act, renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { route } from '@/ui/foundation/eventDispatcher';
import { useChatStore, useCodeSessionStore } from '@/ui/foundation/session/sessionStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { useSeenSession } from './appHooks';

it('tells which session the user sees, however they got there', () => {
  const markSessionSeen = vi.fn(async () => ({ ok: true }));
  vi.stubGlobal('vexel', { markSessionSeen });
  useChatStore.getState().setActiveSession('open');
  useCodeSessionStore.getState().setActiveSession('code');
  renderHook(useSeenSession);
  // The user clicks on its notification, then turns to another mode and back.
  act(() => route({ type: 'navigateToSession', sessionId: 'notified', scope: 'chat' }));
  act(() => useUiStore.getState().setActiveAppMode('code'));
  act(() => useUiStore.getState().setActiveAppMode('chat'));
  expect(markSessionSeen.mock.calls.flat()).toEqual(['open', 'notified', 'code', 'notified']);
});
