// Which update statuses the user sees, with a scripted updater and a fake clock.
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { IntervalUpdater } from './intervalUpdater';
import { updaterOptions } from './testing/scriptedUpdater';

let run: ReturnType<typeof updaterOptions>;

beforeEach(() => {
  vi.useFakeTimers();
  run = updaterOptions();
});
afterEach(() => void vi.useRealTimers());

const hour = () => vi.advanceTimersByTimeAsync(60 * 60 * 1000);

/** Returns what was shown since the last call. */
const newStatuses = () => run.shown.splice(0);

let running: IntervalUpdater | undefined;

/** Ends the last run and starts a new one with the values that it has stored. */
async function start(): Promise<IntervalUpdater> {
  running?.dispose();
  running = new IntervalUpdater(run.options);
  void running.start();
  await vi.advanceTimersByTimeAsync(10_000);
  return running;
}

describe('an hourly check while a version is staged', () => {
  let updater: IntervalUpdater;

  beforeEach(async () => {
    run.updater.offered = '2.0.0';
    updater = await start();
    expect(newStatuses()).toEqual([
      'launch: checking',
      'launch: available 2.0.0',
      'launch: downloading 2.0.0 42%',
      'launch: downloaded 2.0.0',
    ]);
  });

  it('shows nothing if the feed has the same or an older version, and keeps the staged one', async () => {
    await hour();
    run.updater.offered = '1.9.0';
    await hour();
    run.updater.offered = null;
    await hour();
    expect(newStatuses()).toEqual([]);
    expect(run.updater).toMatchObject({
      staged: '2.0.0',
      autoDownload: true,
      autoInstallOnAppQuit: true,
      asked: { checks: 4, downloads: 1 },
    });
  });

  it('lets a page that loads later receive the status of the waiting update', async () => {
    await hour();
    updater.announceToPage();
    expect(newStatuses()).toEqual(['launch: downloaded 2.0.0']);
  });

  it('repairs a damaged archive silently', async () => {
    run.updater.isStagedDamaged = true;
    await hour();
    expect(newStatuses()).toEqual([]);
    expect(run.updater).toMatchObject({ staged: '2.0.0', isStagedDamaged: false, asked: { downloads: 2 } });
  });

  it('withdraws the offer to restart if the repair fails, and the next check makes it again', async () => {
    run.updater.isStagedDamaged = true;
    run.updater.onDownload = () => Promise.reject(new Error('terminated'));
    await hour();
    expect(newStatuses()).toEqual(['periodic: idle']);
    run.updater.onDownload = () => {};
    await hour();
    expect(newStatuses().at(-1)).toBe('periodic: downloaded 2.0.0');
  });

  it('shows a newer version', async () => {
    run.updater.offered = '2.1.0';
    await hour();
    expect(newStatuses()).toEqual([
      'periodic: available 2.1.0',
      'periodic: downloading 2.1.0 42%',
      'periodic: downloaded 2.1.0',
    ]);
  });

  it('prevents the installation on exit after a newer version was offered, until that is downloaded', async () => {
    run.settings.autoDownload = false;
    run.updater.offered = '2.1.0';
    await hour();
    expect(newStatuses()).toEqual(['periodic: available 2.1.0']);
    expect(run.updater.autoInstallOnAppQuit).toBe(false);
    await updater.downloadUpdate();
    expect(newStatuses()).toEqual(['manual: downloading 2.1.0 42%', 'manual: downloaded 2.1.0']);
    expect(run.updater.autoInstallOnAppQuit).toBe(true);
  });

  it('does not silence the retry after a failed install', async () => {
    await hour();
    run.updater.isStagedDamaged = true;
    await updater.checkForUpdates();
    expect(newStatuses()).toEqual([]);
    updater.installUpdate();
    expect(newStatuses()).toEqual(['manual: error generic']);
    await updater.checkForUpdates();
    await vi.advanceTimersByTimeAsync(0);
    expect(newStatuses()).toEqual([
      'manual: checking',
      'manual: available 2.0.0',
      'manual: downloading 2.0.0 42%',
      'manual: downloaded 2.0.0',
    ]);
  });
});

it('shows a failure at startup once for each reason, and one that the user has caused every time', async () => {
  const answer = run.options.fetchFn;
  run.options.fetchFn = () => Promise.reject(new Error('getaddrinfo ENOTFOUND feed.test'));
  await start();
  expect(newStatuses()).toEqual(['launch: checking', 'launch: error network']);
  const updater = await start();
  expect(newStatuses()).toEqual(['launch: checking', 'launch: idle']);
  expect(run.store.get('updateFailureRecord')).toEqual({ reason: 'network', version: null, count: 2 });

  const check = updater.checkForUpdates();
  await vi.advanceTimersByTimeAsync(10_000);
  await check;
  expect(newStatuses()).toEqual(['manual: checking', 'manual: error network']);
  await hour();
  expect(newStatuses()).toEqual(['periodic: checking', 'periodic: idle']);

  // The feed was reached, so the next failure is shown again.
  run.options.fetchFn = answer;
  await start();
  expect(run.store.has('updateFailureRecord')).toBe(false);
});

it('never disturbs a download, neither with an hourly check nor with a manual one', async () => {
  run.updater.offered = '2.0.0';
  run.updater.onDownload = () => new Promise(() => {});
  const updater = await start();
  newStatuses();
  await updater.checkForUpdates();
  await hour();
  expect(newStatuses()).toEqual([]);
  expect(run.updater.asked).toEqual({ checks: 1, downloads: 1 });
  updater.cancelUpdateDownload();
  await vi.advanceTimersByTimeAsync(0);
  expect(newStatuses()).toEqual(['launch: available 2.0.0 cancelled']);
});

it('does not download a cancelled version automatically, even after a restart', async () => {
  run.updater.offered = '2.0.0';
  run.updater.onDownload = () => new Promise(() => {});
  let updater = await start();
  updater.cancelUpdateDownload();
  await hour();
  updater = await start();
  expect(run.updater.asked).toEqual({ checks: 3, downloads: 1 });
  expect(newStatuses().slice(3)).toEqual([
    'launch: available 2.0.0 cancelled',
    'periodic: checking',
    'periodic: available 2.0.0 cancelled',
    'launch: checking',
    'launch: available 2.0.0 cancelled',
  ]);

  // After the user has requested it, it is downloaded like any other version.
  run.updater.onDownload = () => Promise.reject(new Error('terminated'));
  await updater.downloadUpdate();
  expect(newStatuses().at(-1)).toBe('manual: error generic');
  run.updater.onDownload = () => {};
  await hour();
  expect(newStatuses().at(-1)).toBe('periodic: downloaded 2.0.0');
});

it('does nothing in an unpackaged build', async () => {
  run.options.isPackaged = false;
  const updater = await start();
  await updater.checkForUpdates();
  await hour();
  expect(newStatuses()).toEqual([]);
  expect(run.updater.asked.checks).toBe(0);
});
