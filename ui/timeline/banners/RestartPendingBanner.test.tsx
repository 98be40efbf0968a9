import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { route } from '@/ui/foundation/eventDispatcher';
import { useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';
import { RestartPendingBanner } from './RestartPendingBanner';

const reload = vi.hoisted(() => vi.fn(async () => ({ status: 'reloaded', restartGeneration: 1 })));
vi.mock('@/ui/foundation/ipc', () => ({ ipc: { reloadHarnessForMcpChanges: reload } }));

const defer = () =>
  act(() =>
    useHarnessMcpStore.setState({
      restartRequired: true,
      restartPending: true,
      restartWaitsFor: 'task',
      reloadStatus: 'busy',
    }),
  );
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));

beforeEach(() => {
  reload.mockClear();
  render(<RestartPendingBanner />);
  defer();
});
afterEach(cleanup);

it('cuts a turn short only after the question', async () => {
  await press('Restart now');
  await press('Cancel');
  await press('Restart now');
  expect(reload).not.toHaveBeenCalled();
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Restart now' }));
  await press('Restart now');
  expect(reload.mock.calls).toEqual([[{ endProbes: true, force: true }]]);
  expect(screen.queryByRole('status')).toBeNull();
});

it('drops its question when the restart has happened meanwhile', async () => {
  await press('Restart now');
  act(() => useHarnessMcpStore.getState().markRestartComplete(1));
  defer();
  expect(screen.queryByRole('dialog')).toBeNull();
});

it('tries a failed restart again without asking, and without force', async () => {
  act(() => route({ type: 'harnessRestartFailed', error: 'stuck' }));
  expect(screen.getByRole('status').textContent).toContain('The restart failed.');
  await press('Retry');
  expect(reload.mock.calls).toEqual([[{ endProbes: true }]]);
});

it('names a server that the restart waits for, and ends that wait without a question', async () => {
  act(() => route({ type: 'harnessRestartDeferred', waitsFor: 'server' }));
  expect(screen.getByRole('status').textContent).toContain('once an MCP server has answered');
  await press('Restart now');
  expect(reload.mock.calls).toEqual([[{ endProbes: true }]]);
  expect(screen.queryByRole('status')).toBeNull();
});
