import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { fakeWindow } from '@/test/support/fakeWindow';
import { markAppQuitting } from '../quitting';
import { CRASH_PAGE_MARKER, installRendererRecovery } from './pageRecovery';

const APP = 'vexel://app/index.html';
let steps: string[];
let window: ReturnType<typeof openWindow>;

function openWindow() {
  const page = {
    url: APP,
    getUrl: () => page.url,
    isDestroyed: () => false,
    isCrashed: () => false,
    crash: () => {
      steps.push('forced crash');
      window.page.raise('gone', { reason: 'killed', exitCode: 9 });
    },
  };
  return fakeWindow({ isDestroyed: () => false }, page);
}

/** Reports a new document, as the page does. */
function load(url: string): void {
  window.page.url = url;
  window.page.raise('navigated', { url });
  window.page.raise('loaded', { url });
}

const die = (reason = 'crashed') => window.page.raise('gone', { reason, exitCode: 1 });
const wait = (ms: number) => vi.advanceTimersByTime(ms);
/** Returns what happened after exactly this time, and checks that nothing happened earlier. */
function after(ms: number): string[] {
  wait(ms - 1);
  expect(steps).toEqual([]);
  wait(1);
  return steps.splice(0);
}

beforeEach(() => {
  vi.useFakeTimers();
  steps = [];
  window = openWindow();
  installRendererRecovery(window, {
    loadApp: () => {
      steps.push('load');
      load(APP);
    },
    showCrashPage: () => {
      steps.push('crash page');
      load(`data:text/html,${CRASH_PAGE_MARKER}`);
    },
  });
  load(APP);
});
afterEach(() => void vi.useRealTimers());

function dieThreeTimes(): void {
  for (const delay of [1000, 2000, 4000]) {
    die();
    expect(after(delay)).toEqual(['load']);
  }
}

it('reloads three times with growing delays, then shows the crash page, from which the user can start again', () => {
  dieThreeTimes();
  die();
  expect(steps.splice(0)).toEqual(['crash page']);
  die();
  wait(100_000);
  expect(steps).toEqual([]);
  load(APP);
  dieThreeTimes();
});

it('resets the count after a healthy minute, and not before', () => {
  dieThreeTimes();
  wait(60_000);
  dieThreeTimes();
  wait(59_999);
  die();
  expect(steps).toEqual(['crash page']);
});

it('crashes a page that hangs for half a minute, and counts a hang and the following crash as one', () => {
  window.page.raise('unresponsive');
  wait(29_999);
  window.page.raise('responsive');
  wait(60_000);
  expect(steps).toEqual([]);
  window.page.raise('unresponsive');
  expect(after(30_000)).toEqual(['forced crash']);
  expect(after(1000)).toEqual(['load']);
  window.page.raise('unresponsive');
  die();
  expect(after(2000)).toEqual(['load']);
  wait(100_000);
  expect(steps).toEqual([]);
});

it.each([
  ['a page that ended normally', () => die('clean-exit')],
  ['a window that closes before the reload', () => (die(), window.raise('closed'))],
  // This case comes last, because it can't be undone.
  [
    'an application that is exiting',
    () => {
      die();
      window.page.raise('unresponsive');
      markAppQuitting();
    },
  ],
])('does nothing for %s', (_name, happen) => {
  happen();
  wait(100_000);
  expect(steps).toEqual([]);
});
