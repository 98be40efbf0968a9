import { act, renderHook, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { route } from './eventDispatcher';
import { refreshConfig, useConfig } from './useConfig';

it('gives the defaults at once, then what is configured, also after a change', async () => {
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

  // The first read is older than the change, and answers after it.
  defaultModel = 'two';
  act(() => route({ type: 'configChanged' }));
  await waitFor(() => expect(replies).toHaveLength(2));
  replies[1]!();
  await waitFor(() => expect(shown()).toEqual([false, 'two']));
  replies[0]!();
  await act(async () => {});
  expect(first.result.current.chatDefaults).toEqual({ model: 'two', permissionMode: 'default', autoMemory: true });

  // A component that appears later has it at once, also when none was there to see the change.
  first.unmount();
  defaultModel = 'three';
  const refreshed = refreshConfig();
  await waitFor(() => expect(replies).toHaveLength(3));
  replies[2]!();
  await refreshed;
  expect(renderHook(() => useConfig()).result.current.chatDefaults.model).toBe('three');
});
