import { act, renderHook, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { useConfig } from './useConfig';

it('gives the defaults at once, then what is configured, also after a change', async () => {
  let listener = (_event: MainEvent) => {};
  const unsubscribe = vi.fn();
  let defaultModel = 'one';
  vi.stubGlobal('vexel', {
    onMessage: (own: typeof listener) => ((listener = own), unsubscribe),
    getConfig: async () => ({ ok: true, data: { preferences: { chat: { defaultModel, defaultPermissionMode: '' } } } }),
  });
  const { result, rerender } = renderHook((enabled: boolean) => useConfig({ enabled }), { initialProps: true });
  expect([result.current.loading, result.current.chatDefaults.model]).toEqual([true, 'vexel-dev/deepseek-v4.1-flash']);
  await waitFor(() =>
    expect(result.current.chatDefaults).toEqual({ model: 'one', permissionMode: 'default', autoMemory: true }),
  );
  defaultModel = 'two';
  act(() => listener({ type: 'configChanged' }));
  await waitFor(() => expect(result.current.chatDefaults.model).toBe('two'));
  rerender(false);
  expect([result.current.config, result.current.loading, unsubscribe.mock.calls.length]).toEqual([undefined, false, 1]);
  // What was read before holds until the next read answers: a session may begin in between.
  rerender(true);
  expect([result.current.loading, result.current.chatDefaults.model]).toEqual([true, 'two']);
});
