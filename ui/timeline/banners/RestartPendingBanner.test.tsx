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

it('cancels a turn only after the user has confirmed it', async () => {
  await press('Restart now');
  await press('Cancel');
  await press('Restart now');
  expect(reload).not.toHaveBeenCalled();
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Cancel' }));
  await press('Restart now');
  expect(reload.mock.calls).toEqual([[{ endProbes: true, force: true }]]);
  expect(screen.queryByRole('status')).toBeNull();
});

it('closes the confirmation if the agent has restarted in the meantime', async () => {
  await press('Restart now');
  act(() => useHarnessMcpStore.getState().markRestartComplete(1));
  defer();
  expect(screen.queryByRole('dialog')).toBeNull();
});

it('retries a failed restart without a confirmation and without force', async () => {
  act(() => route({ type: 'harnessRestartFailed', error: 'stuck' }));
  expect(screen.getByRole('status').textContent).toContain('The restart failed.');
  await press('Retry');
  expect(reload.mock.calls).toEqual([[{ endProbes: true }]]);
});

it('says that the restart is waiting for a server, and ends that wait without a confirmation', async () => {
  act(() => route({ type: 'harnessRestartDeferred', waitsFor: 'server' }));
  expect(screen.getByRole('status').textContent).toContain('once an MCP server has responded');
  await press('Restart now');
  expect(reload.mock.calls).toEqual([[{ endProbes: true }]]);
  expect(screen.queryByRole('status')).toBeNull();
});
