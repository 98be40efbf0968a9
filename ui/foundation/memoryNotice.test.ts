// When the notice about auto-memory is shown, and how often the page asks the agent about it.
import { toast } from 'sonner';
import { afterEach, expect, it, vi } from 'vitest';
import { MEMORY_RESOURCE_ID } from '@/shared/constants/app';
import { maybeShowMemoryNotice } from './memoryNotice';
import { stubBridge } from './session/testing/testSession';

vi.mock('sonner');
afterEach(() => vi.useRealTimers());

it('asks again only after a minute, and shows the notice once if the organization enforces auto-memory', async () => {
  vi.useFakeTimers();
  const memory = { id: MEMORY_RESOURCE_ID, enabled: true, orgPolicy: 'ON' };
  stubBridge({
    getUiState: () => ({}),
    getConfig: () => ({ preferences: { chat: { defaultAutoMemory: false } } }),
    listResources: () => ({ supported: true, resources: [memory] }),
  });
  await maybeShowMemoryNotice('chat');
  memory.orgPolicy = 'FORCE_ON';
  vi.advanceTimersByTime(59_000);
  await maybeShowMemoryNotice('chat');
  expect(toast).not.toHaveBeenCalled();

  vi.advanceTimersByTime(1000);
  await Promise.all([maybeShowMemoryNotice('chat'), maybeShowMemoryNotice('chat')]);
  await maybeShowMemoryNotice('chat');
  expect(toast).toHaveBeenCalledExactlyOnceWith(
    'Auto-memory is on',
    expect.objectContaining({ description: expect.stringContaining('enabled by your organization') }),
  );
});
