// Tests the notices about updates that are shown outside the settings.
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { toast } from 'sonner';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import type { SessionMeta } from '@/shared/types/session';
import type { UpdateStatus } from '@/shared/types/updates';
import { Snackbar } from '@/ui/foundation/kit/Snackbar';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { useSettingsStore } from '@/ui/foundation/stores/settingsStore';
import { useUpdateStore } from '@/ui/foundation/stores/updateStore';
import { RestartQuestion } from './UpdateIndicator';
import { useUpdateEvents } from './useUpdateEvents';

const listeners = new Set<(event: MainEvent) => void>();
const main = vi.hoisted(() => ({
  onMessage: vi.fn(),
  getConfig: vi.fn(),
  downloadUpdate: vi.fn(),
  installUpdate: vi.fn(),
  moveAppToUserApplications: vi.fn(),
}));
vi.mock('@/ui/foundation/ipc', () => ({ ipc: main }));

const emit = (event: MainEvent) => act(async () => listeners.forEach((listener) => listener(event)));
const say = (status: UpdateStatus['status'], details: Partial<UpdateStatus> = {}) =>
  emit({ type: 'updateStatus', status, source: 'launch', ...details });
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));

const TITLES = /^(Update (available|is ready|finished|failed)|Downloading update)$/;
/** Polls, because cards appear and disappear a few frames later. */
const expectCards = (...titles: string[]) =>
  expect.poll(() => act(async () => screen.queryAllByText(TITLES).map((title) => title.textContent))).toEqual(titles);

function Page() {
  useUpdateEvents();
  return (
    <>
      <Snackbar />
      <RestartQuestion />
    </>
  );
}

beforeEach(() => {
  vi.resetAllMocks();
  main.onMessage.mockImplementation((listener: (event: MainEvent) => void) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  });
  main.getConfig.mockResolvedValue({ updates: { autoDownload: false } });
  main.downloadUpdate.mockResolvedValue(undefined);
  main.installUpdate.mockResolvedValue(undefined);
  useUpdateStore.getState().reset();
  useSettingsStore.getState().reset();
  render(<Page />);
});
afterEach(async () => {
  toast.dismiss();
  await expectCards();
  cleanup();
  await act(async () => {});
});

const V2 = { version: '2.0.0' };

it('offers each version once, and again if its download was stopped', async () => {
  await say('available', V2);
  await expectCards('Update available');
  await press('Update');
  expect(main.downloadUpdate).toHaveBeenCalledOnce();
  await press('Close');
  await say('available', V2);
  await expectCards();
  await say('downloading', { ...V2, downloadProgress: 41.6 });
  await expectCards('Downloading update');
  screen.getByText('42% complete');
  await say('available', V2);
  await expectCards('Update available');
  // An hourly check doesn't remove the notice.
  await say('checking', { source: 'periodic' });
  await expectCards('Update available');
  await say('checking', { source: 'manual' });
  await expectCards();
});

it('keeps a closed progress notice closed, even if the next event arrives immediately', async () => {
  await say('downloading', V2);
  await expectCards('Downloading update');
  await press('Close');
  await say('downloading', { ...V2, downloadProgress: 99 });
  await expectCards();
  await say('downloading', V2);
  await say('downloaded', V2);
  await expectCards('Update is ready');
  await press('Close');
  await say('downloaded', V2);
  await expectCards('Update is ready');
});

it('doesn’t offer an update that is downloaded automatically', async () => {
  await say('available', V2);
  await expectCards('Update available');
  main.getConfig.mockResolvedValue({});
  await emit({ type: 'configChanged' });
  await expectCards();
  await say('available', { version: '2.1.0' });
  await say('downloading', { version: '2.1.0' });
  await expectCards();
  await say('downloaded', { version: '2.1.0' });
  await expectCards('Update is ready');
});

it('reports failures, except those of automatic checks', async () => {
  await say('error', { reason: 'network', source: 'periodic' });
  await expectCards();
  await say('error', { reason: 'installFailed', ...V2 });
  await say('checking');
  await expectCards('Update failed');
  screen.getByText(/The downloaded update v2\.0\.0 did not install/);
  await say('available', { version: '2.1.0' });
  await expectCards('Update available');
  await say('error', { reason: 'network', source: 'manual' });
  await expectCards('Update failed');
  screen.getByText(/Couldn’t reach the update server/);
});

it('asks before a restart that cancels the agent’s work', async () => {
  await say('downloaded', V2);
  await expectCards('Update is ready');
  useChatStore.setState({ streamingSessionIds: ['busy'] });
  await press('Restart');
  await press('Cancel');
  expect(main.installUpdate).not.toHaveBeenCalled();
  await press('Restart');
  await press('Restart now');
  expect(main.installUpdate).toHaveBeenCalledOnce();
  useChatStore.setState({ streamingSessionIds: [] });
  await press('Restart');
  expect(main.installUpdate).toHaveBeenCalledTimes(2);

  // A command that the agent has started in the background would end, too.
  useSessionDataStore.setState({ sessions: [{ id: 's', status: 'in-progress' } as SessionMeta] });
  await press('Restart');
  await press('Cancel');
  expect(main.installUpdate).toHaveBeenCalledTimes(2);
});

it('shows how moving the application progresses and ends', async () => {
  let answer = (_result: unknown) => {};
  main.moveAppToUserApplications.mockReturnValue(new Promise((resolve) => (answer = resolve)));
  await say('error', { reason: 'authorizationDenied' });
  await expectCards('Update failed');
  await press('Move to my Applications folder');
  const movingButton = await screen.findByRole('button', { name: 'Moving…' });
  expect(movingButton.getAttribute('aria-disabled')).toBe('true');
  await act(async () => answer({ ok: false, reason: 'destinationExists' }));
  await screen.findByText(/A copy of Vexel Tavrin is already in your Applications folder/);
});

it('shows no notice while the settings show the same information', async () => {
  await say('downloaded', V2);
  await expectCards('Update is ready');
  act(() => useSettingsStore.getState().openSettings('updates'));
  await expectCards();
  await say('error', { reason: 'generic', source: 'manual' });
  await expectCards();
  expect(useUpdateStore.getState().state.status).toBe('error');
});
