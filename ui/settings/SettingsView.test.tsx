import { notifyManager } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { MainEvent, MainEventOf } from '@/bridge/events';
import type { ResourceInfo } from '@/shared/acp/results';
import { cloneDefaultConfig, type DesktopConfig } from '@/shared/types/config';
import { route } from '@/ui/foundation/eventDispatcher';
import { queryClient } from '@/ui/foundation/queryClient';
import { StatusRegion } from '@/ui/foundation/kit/StatusRegion';
import { type SettingsSection, useSettingsStore } from '@/ui/foundation/stores/settingsStore';
import { showToast } from '@/ui/foundation/toast';
import { SettingsView } from './SettingsView';

vi.mock('@/ui/foundation/toast');

const MEMORY: ResourceInfo = { id: 'extensions.memory', enabled: true };
const listeners = new Set<(event: MainEvent) => void>();
const push = <T extends 'configChanged' | 'authStatusChanged'>(event: MainEventOf<T>) => {
  route(event);
  listeners.forEach((listener) => listener(event as MainEvent));
};
let stored: DesktopConfig;

function write(patch: Partial<DesktopConfig>) {
  stored = { ...stored, ...patch };
  push({ type: 'configChanged' });
}

const main = {
  getConfig: vi.fn(async () => structuredClone(stored)),
  updateConfig: vi.fn(async (patch: Partial<DesktopConfig>) => write(patch)),
  listResources: vi.fn(async () => ({ supported: true, resources: [MEMORY] })),
  getAuthStatus: vi.fn(async () => ({ status: 'authenticated' })),
  getUserProfile: vi.fn(async () => undefined),
  getCurrentOrganization: vi.fn(async () => undefined),
  logout: vi.fn(async () => {}),
};

// By default, query results are delivered by a timer, which some tests stop.
notifyManager.setScheduler(queueMicrotask);

beforeEach(() => {
  stored = cloneDefaultConfig();
  vi.resetAllMocks();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const operations = Object.entries(main).map(([name, answer]) => [
    name,
    (argument: never) =>
      answer(argument).then(
        (data) => ({ ok: true, data }),
        ({ message }: Error) => ({ ok: false, error: { code: 'UNKNOWN', message } }),
      ),
  ]);
  vi.stubGlobal('vexel', {
    ...Object.fromEntries(operations),
    onMessage: (listener: (event: MainEvent) => void) => (listeners.add(listener), () => listeners.delete(listener)),
  });
});
afterEach(() => {
  cleanup();
  queryClient.clear();
  vi.useRealTimers();
});

const settle = () => act(async () => {});
const button = (name: string) => screen.queryByRole('button', { name });
const box = (name: string) => screen.getByRole<HTMLInputElement>('checkbox', { name });
const chip = (name: string) => screen.getByRole<HTMLInputElement>('radio', { name });
const click = (element: Element | null) => (fireEvent.click(element!), settle());

async function open(section: SettingsSection) {
  useSettingsStore.getState().openSettings(section);
  render(<SettingsView open onOpenChange={() => {}} />);
  await settle();
}

/** An operation of the main process that runs until the test ends it. */
function held() {
  let end = () => {};
  const ended = new Promise<void>((resolve) => (end = resolve));
  return { ended, end: () => (end(), settle()) };
}

describe('the form', () => {
  it('saves only the fields that were edited, and keeps edits made while saving', async () => {
    await open('general');
    await click(box('Debug'));
    stored.preferences = { general: { defaultMode: 'code' } };
    const writing = held();
    main.updateConfig.mockImplementationOnce((patch) => writing.ended.then(() => write(patch)));
    await click(button('Save'));
    expect(button('Save')?.getAttribute('aria-disabled')).toBe('true');
    await click(box('Debug'));
    await writing.end();
    expect([stored.debug, box('Debug').checked, chip('Code').checked]).toEqual([true, false, true]);

    // Both values are the same as when the settings were opened, but they differ from the stored ones.
    await click(chip('Chat'));
    await click(button('Save'));
    expect([stored.debug, stored.preferences.general?.defaultMode, button('Save')]).toEqual([false, 'chat', null]);
  });

  it('shows a new configuration only after Cancel if there are unsaved changes', async () => {
    await open('general');
    await click(box('Debug'));
    write({ preferences: { general: { defaultMode: 'code' } } });
    await settle();
    expect([box('Debug').checked, chip('Chat').checked]).toEqual([true, true]);
    await click(button('Cancel'));
    expect([box('Debug').checked, chip('Code').checked, button('Save')]).toEqual([false, true, null]);
  });

  it.each([
    { opened: undefined, atSave: undefined, clicks: 2, written: undefined },
    { opened: undefined, atSave: undefined, clicks: 1, written: false },
    { opened: false, atSave: false, clicks: 1, written: true },
    { opened: false, atSave: false, clicks: 0, written: false },
    { opened: false, atSave: undefined, clicks: 0, written: undefined },
  ])('writes auto-memory only if the user changed it: %o', async ({ opened, atSave, clicks, written }) => {
    stored.preferences = { chat: { defaultAutoMemory: opened } };
    await open('general');
    await click(box('Debug'));
    await click(button('Chat'));
    for (let count = 0; count < clicks; count++) await click(box('Auto-memory'));
    stored.preferences = { chat: { defaultAutoMemory: atSave } };
    await click(button('Save'));
    expect([stored.preferences.chat?.defaultAutoMemory, stored.preferences.remoteWorkspace]).toEqual([written, null]);
  });

  it('keeps unsaved changes while another screen is shown, until the settings are closed', async () => {
    stored.preferences = { general: { defaultMode: 'code' } };
    await open('general');
    await click(box('Debug'));
    cleanup();
    await open('general');
    expect([box('Debug').checked, chip('Code').checked]).toEqual([true, true]);
    render(<StatusRegion />);
    await click(button('Save'));
    expect([stored.debug, button('Save')]).toEqual([true, null]);
    await click(box('Debug'));
    await click(chip('Chat'));
    const announced = [...screen.getByRole('status').children].map((line) => line.getAttribute('data-text'));
    expect(announced.slice(-2)).toEqual(['Saved', 'Your changes aren’t saved yet']);
    useSettingsStore.getState().closeSettings();
    cleanup();
    await open('general');
    expect([box('Debug').checked, button('Save')]).toEqual([true, null]);
  });

  it('says so if the configuration can’t be read, and accepts no changes', async () => {
    main.getConfig.mockRejectedValue(new Error('gone'));
    await open('general');
    expect(screen.getByRole('alert').textContent).toBe('Failed to load current config; showing defaults.');
    expect([box('Debug').disabled, chip('Dark').disabled]).toEqual([true, false]);
  });

  it('reverts only the notification switch that could not be saved', async () => {
    await open('notifications');
    const writing = held();
    main.updateConfig.mockImplementationOnce(() => writing.ended.then(() => Promise.reject(new Error('Disk full'))));
    await click(box('A session fails'));
    await click(box('A response finishes'));
    expect([box('A session fails').checked, box('A response finishes').checked]).toEqual([false, false]);
    await writing.end();
    expect([box('A session fails').checked, box('A response finishes').checked]).toEqual([true, false]);
    expect(stored.notifications).toEqual({ ...cloneDefaultConfig().notifications, onTurnComplete: false });
    expect(showToast).toHaveBeenCalledExactlyOnceWith('error', 'Disk full');
  });
});

it('shows General instead of a section that is not available', async () => {
  await open('remote-workspaces');
  expect([useSettingsStore.getState().section, button('Remote workspaces')]).toEqual(['general', null]);
});

describe('the auto-memory card', () => {
  it.each([
    [{ orgPolicy: 'FORCE_ON' }, true, /enabled by your organization\.$/],
    [{ enabled: false, locked: true, description: 'Own.' }, false, /^Own\. Auto-memory is disabled by your/],
    [{ enabled: false }, false, /'vexel resources enable extensions\.memory', then restart the chat\.$/],
    [{ id: 'other' }, false, /^Auto-memory is unavailable/],
  ] as const)('is locked, with the reason, for %o', async (resource, checked, reason) => {
    stored.preferences = { chat: { defaultAutoMemory: !checked } };
    main.listResources.mockResolvedValue({ supported: true, resources: [{ ...MEMORY, ...resource }] });
    await open('chat');
    expect(screen.getByRole('checkbox', { description: reason })).toMatchObject({ checked, disabled: true });
  });

  it('offers a retry after 10 s, ignores a late answer, and disappears if memory is not provisioned', async () => {
    vi.useFakeTimers();
    const listing = held();
    main.listResources.mockReturnValueOnce(listing.ended.then(() => ({ supported: true, resources: [MEMORY] })));
    await open('chat');
    await act(() => vi.advanceTimersByTimeAsync(10_000));
    await listing.end();
    main.listResources.mockResolvedValue({
      supported: true,
      resources: [{ ...MEMORY, enabled: false, defaultEnabled: false }],
    });
    await click(button('Retry'));
    expect(screen.queryByRole('checkbox')).toBeNull();
  });
});

describe('the account', () => {
  it('combines several requests for the status into a single new one', async () => {
    const reading = held();
    main.getAuthStatus.mockReturnValueOnce(reading.ended.then(() => ({ status: 'unauthenticated' })));
    await open('account');
    fireEvent.focus(window);
    push({ type: 'authStatusChanged', status: 'authenticated' });
    await reading.end();
    expect(main.getAuthStatus).toHaveBeenCalledTimes(2);
    expect(screen.getByRole('dialog').textContent).toContain('Logged inOrganization—');
  });

  it('shows the account after a click on “Sign in” if the user is signed in after all', async () => {
    main.getAuthStatus.mockRejectedValueOnce(new Error('restarting'));
    await open('account');
    await click(button('Sign in'));
    expect(screen.getByRole('dialog').textContent).toContain('Logged inOrganization—');
  });

  it('keeps the dialog open until the logout succeeds, and says so even if the status can’t be read', async () => {
    await open('account');
    await click(button('Log out'));
    const dialog = screen.getByRole('dialog', { name: 'Log out of Vexel?' });
    const logOut = within(dialog).getByRole('button', { name: 'Log out' });
    const leaving = held();
    main.logout.mockImplementationOnce(() => leaving.ended.then(() => Promise.reject(new Error('Keychain locked'))));
    await click(logOut);
    fireEvent.keyDown(dialog, { key: 'Escape' });
    await leaving.end();
    expect(within(dialog).getByRole('alert').textContent).toBe('Keychain locked');

    main.getAuthStatus.mockRejectedValue(new Error('restarting'));
    await click(logOut);
    await waitFor(() => expect(screen.getByRole('dialog').textContent).toContain('Logged outSign in'));
  });
});
