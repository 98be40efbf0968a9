import { act, cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react';
import { toast } from 'sonner';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { App } from './App';
import { useDefaultAppMode } from './shell/appHooks';

let listeners: Set<(event: MainEvent) => void>;
const replies: Record<string, unknown> = { getConfig: { preferences: {} }, listMissedRuns: [] };
const answer = (reply: unknown, args: unknown[]) => (typeof reply === 'function' ? reply(...args) : reply);
const emit = (...events: MainEvent[]) =>
  act(() => events.forEach((event) => listeners.forEach((listener) => listener(event))));

beforeEach(() => {
  listeners = new Set();
  const api = {
    onMessage: (listener: (event: MainEvent) => void) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  vi.stubGlobal(
    'vexel',
    new Proxy(api, {
      get: (own, name: string) =>
        own[name as 'onMessage'] ??
        (async (...args: unknown[]) => ({ ok: true, data: await answer(replies[name], args) })),
    }),
  );
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const heading = () => screen.queryByRole('heading', { level: 1 })?.textContent;
const MISSING = { type: 'cliStatus', state: 'failed', message: 'Failed to resolve Vexel binary' } as const;
const FOUND = { type: 'cliStatus', state: 'starting' } as const;

it('shows the most serious problem, and the application once there is none', () => {
  render(<App />);
  expect(heading()).toBeUndefined();
  emit({ type: 'notify', level: 'error', message: 'Broken file' });
  emit({ type: 'configStatus', configValid: false, configError: 'Unexpected token at line 3' });
  expect(heading()).toBe("The configuration file can't be read");
  screen.getByText('Unexpected token at line 3');
  emit(MISSING, { type: 'configStatus', configValid: true });
  expect(heading()).toBe('Vexel CLI not found');
  expect(screen.queryByText(/Resolved path/)).toBeNull();
  const launchError = { reason: 'bundled-harness-missing', expectedPath: '/opt/harness' } as const;
  emit({ type: 'configStatus', configValid: false, launchError });
  expect(heading()).toBe('Vexel Tavrin installation is broken');
  screen.getByText('/opt/harness');
  emit({ type: 'configStatus', configValid: true }, FOUND);
  screen.getByRole('button', { name: /Switch to (light|dark) mode/ });
  expect(toast.getToasts()).toEqual([]);
});

it('names the broken configuration file, and says so if no program can open it', async () => {
  replies.openConfig = () => Promise.reject(new Error('xdg-open could not open it'));
  render(<App />);
  emit({ type: 'configStatus', configValid: false, configError: 'Unexpected end', configFile: '/data/config.json' });
  screen.getByText('/data/config.json');
  screen.getByRole('button', { name: 'Open the file' }).click();
  expect((await screen.findByRole('alert')).textContent).toContain('could not be opened');
});

it('keeps a prompt across a reload if it never reached the agent', async () => {
  const steps: unknown[] = [];
  const kept: unknown[] = [];
  replies.keepUnsent = (prompt: unknown) => kept.push(prompt);
  vi.spyOn(location, 'reload').mockImplementation(() => steps.push('reload'));
  useChatStore.getState().addUserMessage('s1', 'unsent');
  useChatStore.getState().setActiveSession('s1');
  useChatStore.getState().recoverBouncedDraft('s1', { prompt: 'unsent', attachments: [] });
  render(<App />);
  emit(MISSING);
  await act(async () => screen.getByRole('button', { name: 'Retry' }).click());
  expect(steps).toEqual(['reload']);
  expect(kept).toMatchObject([{ composer: 's1', text: 'unsent' }]);
});

it('lets Tab stop at the modes once, and the arrow keys move between them', () => {
  render(<App />);
  emit(FOUND, { type: 'configStatus', configValid: true });
  const modes = screen.getAllByRole('tab');
  const stops = () => modes.filter((mode) => mode.tabIndex === 0);
  expect(stops()).toEqual([screen.getByRole('tab', { selected: true })]);
  act(() => modes[0]!.focus());
  fireEvent.keyDown(modes[0]!, { key: 'ArrowRight' });
  expect([document.activeElement, ...stops()]).toEqual([modes[1], modes[1]]);
});

it('applies the preferred mode when the window opens, but not when its page is loaded again', async () => {
  const load = async (defaultMode?: string) => {
    replies.getConfig = { preferences: { general: { defaultMode } } };
    const { unmount } = renderHook(useDefaultAppMode);
    await act(async () => {});
    unmount();
    return useUiStore.getState().activeAppMode;
  };
  sessionStorage.clear();
  expect([await load('code'), await load('chat')]).toEqual(['code', 'code']);
  sessionStorage.clear();
  expect([await load(), await load('code')]).toEqual(['chat', 'chat']);
});

it('follows the system’s appearance, and prefers a pushed change to the older reply', async () => {
  let reply = (_appearance: string) => {};
  replies.getAppearance = new Promise((resolve) => (reply = resolve));
  render(<App />);
  emit({ type: 'appearanceChanged', appearance: 'dark' });
  await act(async () => reply('light'));
  expect(useUiStore.getState().resolvedTheme).toBe('dark');
});

it('shows the sign-in after a refused prompt only if nobody is signed in, or if the agent does not answer', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const isShown = () => screen.queryByRole('heading', { name: /^Sign in/ }) !== null;
  replies.getOnboardingFlag = { seenAt: '2026-01-01' };
  render(<App />);
  emit({ type: 'authStatusChanged', status: 'unauthenticated' });
  await expect.poll(isShown).toBe(true);
  emit({ type: 'authStatusChanged', status: 'authenticated' });
  for (const status of ['authenticated', 'unauthenticated']) {
    let reply = (_status: object) => {};
    replies.getAuthStatus = () => new Promise((resolve) => (reply = resolve));
    emit({ type: 'authRequired', sessionId: 'other' });
    await act(async () => {});
    expect(isShown()).toBe(false);
    await act(async () => reply({ status, authMethods: [] }));
    expect(isShown()).toBe(status === 'unauthenticated');
  }
  emit({ type: 'authStatusChanged', status: 'authenticated' });
  replies.getAuthStatus = () => new Promise(() => {});
  emit({ type: 'authRequired', sessionId: 'other' });
  expect(isShown()).toBe(false);
  act(() => void vi.runOnlyPendingTimers());
  expect(isShown()).toBe(true);
  // Another refused prompt doesn't hide the sign-in, and neither does a return to the window.
  emit({ type: 'authRequired', sessionId: 'third' });
  fireEvent.focus(window);
  expect(isShown()).toBe(true);
});
