import { act, renderHook, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { route } from './eventDispatcher';
import { refreshConfig, useConfig } from './useConfig';

it('returns the defaults at first, then the configuration, even if it changes during the read', async () => {
  const replies: (() => void)[] = [];
  let defaultModel = 'one';
  vi.stubGlobal('vexel', {
    getConfig() {
      const data = { preferences: { chat: { defaultModel, defaultPermissionMode: '' } } };
      return new Promise((resolve) => replies.push(() => resolve({ ok: true, data })));
    },
  });
  const first = renderHook(() => useConfig());
  const shown = () => [first.result.current.loading, first.result.current.chatDefaults.model];
  expect(shown()).toEqual([true, 'vexel-dev/deepseek-v4.1-flash']);

  // The first read started before the change, and its reply arrives after it.
  defaultModel = 'two';
  act(() => route({ type: 'configChanged' }));
  await waitFor(() => expect(replies).toHaveLength(2));
  replies[1]!();
  await waitFor(() => expect(shown()).toEqual([false, 'two']));
  replies[0]!();
  await act(async () => {});
  expect(first.result.current.chatDefaults).toEqual({ model: 'two', permissionMode: 'default', autoMemory: true });

  // A component that mounts later has the new value immediately, even if none was mounted when it changed.
  first.unmount();
  defaultModel = 'three';
  const refreshed = refreshConfig();
  await waitFor(() => expect(replies).toHaveLength(3));
  replies[2]!();
  await refreshed;
  expect(renderHook(() => useConfig()).result.current.chatDefaults.model).toBe('three');
});
