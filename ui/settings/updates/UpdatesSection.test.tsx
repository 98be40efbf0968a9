import { notifyManager } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { UpdateStatus } from '@/shared/types/updates';
import { queryClient } from '@/ui/foundation/queryClient';
import { useUpdateStore } from '@/ui/foundation/stores/updateStore';
import { UpdatesSectionPanel } from './UpdatesSection';

const main = vi.hoisted(() => ({
  getConfig: vi.fn(),
  getAppVersion: vi.fn(),
  updateConfig: vi.fn(),
  checkForUpdates: vi.fn(),
  downloadUpdate: vi.fn(),
  installUpdate: vi.fn(),
  moveAppToUserApplications: vi.fn(),
}));
vi.mock('@/ui/foundation/ipc', () => ({ ipc: main }));

const step = (action: () => unknown) => act(async () => void action());
const emit = (status: UpdateStatus['status'], details: Partial<UpdateStatus> = {}) =>
  step(() => useUpdateStore.getState().applyEvent({ status, source: 'launch', ...details }));
const press = (name: string) => step(() => fireEvent.click(screen.getByRole('button', { name })));
const buttons = () =>
  screen
    .queryAllByRole('button')
    .map((each) => (each.hasAttribute('aria-disabled') ? `(${each.textContent})` : each.textContent));
const box = () => screen.getByRole<HTMLInputElement>('checkbox', { name: 'Automatically download updates' });

// By default, query results are delivered by a timer, which `step` doesn't wait for.
notifyManager.setScheduler(queueMicrotask);

beforeEach(async () => {
  vi.resetAllMocks();
  for (const operation of Object.values(main)) operation.mockResolvedValue(undefined);
  let config: object = { updates: { autoDownload: true, channel: 'canary' } };
  main.getConfig.mockImplementation(async () => config);
  main.updateConfig.mockImplementation(async (patch: object) => void (config = patch));
  main.getAppVersion.mockResolvedValue('1.0.0');
  useUpdateStore.getState().reset();
  await step(() => render(<UpdatesSectionPanel />));
});
afterEach(() => {
  cleanup();
  queryClient.clear();
});

it('offers the next step for each status', async () => {
  await press('Check for updates');
  expect(main.checkForUpdates).toHaveBeenCalledOnce();
  await emit('available', { version: '1.5.0' });
  expect(buttons()).toEqual(['(Downloading update…)']);
  await emit('downloading', { version: '1.5.0', downloadProgress: 50 });
  expect(buttons()).toEqual(['Cancel', '(Downloading update…)']);
  expect(screen.getByRole('progressbar').getAttribute('aria-valuenow')).toBe('50');

  // After its download was cancelled, this version waits for the user. Another version doesn't.
  await emit('available', { version: '1.5.0', isCancelled: true });
  expect(buttons()).toEqual(['Download update']);
  await emit('available', { version: '1.6.0' });
  expect(buttons()).toEqual(['(Downloading update…)']);

  await emit('downloaded', { version: '1.6.0' });
  screen.getByText((_text, element) => element?.textContent === 'Current version: 1.0.0 → 1.6.0');
  await press('Install update and restart');
  expect(main.installUpdate).toHaveBeenCalledOnce();
  await emit('error', { reason: 'readOnlyVolume' });
  expect(buttons()).toEqual([]);
});

it('remembers a failed installation until another version is available', async () => {
  await emit('error', { reason: 'installFailed', version: '2.0.0' });
  for (const status of ['checking', 'idle', 'available'] as const) {
    await emit(status, status === 'available' ? { version: '2.0.0' } : {});
    screen.getByText('Update failed');
    screen.getByText(/The downloaded update v2\.0\.0 did not install/);
  }
  await emit('available', { version: '2.1.0' });
  expect(screen.queryByText('Update failed')).toBeNull();
  await emit('error', { reason: 'installFailed', version: '2.1.0' });
  await emit('error', { reason: 'network' });
  screen.getByText('Update check failed');
});

it('saves the choice together with the channel, and reverts it if that fails', async () => {
  await step(() => fireEvent.click(box()));
  expect([box().checked, main.updateConfig.mock.lastCall]).toEqual([
    false,
    [{ updates: { autoDownload: false, channel: 'canary' } }],
  ]);

  let fail = () => {};
  main.updateConfig.mockReturnValueOnce(new Promise((_resolve, reject) => (fail = reject)));
  await step(() => fireEvent.click(box()));
  await step(() => fireEvent.click(box()));
  expect([box().checked, main.updateConfig.mock.calls.length]).toEqual([true, 2]);
  await step(() => fail());
  expect(box().checked).toBe(false);

  // The updater read the setting when it found this update, so the download has to be requested now.
  await emit('available', { version: '1.5.0' });
  await step(() => fireEvent.click(box()));
  expect(main.downloadUpdate).toHaveBeenCalledOnce();
});

it('moves the application to a folder where it can be updated', async () => {
  main.moveAppToUserApplications.mockResolvedValue({ ok: false, reason: 'destinationExists' });
  await emit('error', { reason: 'authorizationDenied' });
  await press('Move the app to your personal Applications folder');
  expect(screen.getAllByRole('alert').map(({ textContent }) => textContent)).toEqual([
    'A copy of Vexel Tavrin is already in your Applications folder. Remove it (or ask IT to) and try again.',
  ]);
});
