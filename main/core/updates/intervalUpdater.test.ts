// What the user sees of the updates, with a scripted updater and a clock of its own.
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

/** What was shown since the last question. */
const news = () => run.shown.splice(0);

let running: IntervalUpdater | undefined;

/** Ends the last run and starts anew with what that has stored. */
async function start(): Promise<IntervalUpdater> {
  running?.dispose();
  running = new IntervalUpdater(run.options);
  void running.start();
  await vi.advanceTimersByTimeAsync(10_000);
  return running;
}

describe('with a version staged, an hourly check', () => {
  let updater: IntervalUpdater;

  beforeEach(async () => {
    run.updater.offered = '2.0.0';
    updater = await start();
    expect(news()).toEqual([
      'launch: checking',
      'launch: available 2.0.0',
      'launch: downloading 2.0.0 42%',
      'launch: downloaded 2.0.0',
    ]);
  });

  it('shows nothing while the feed has the same or an older version, and keeps what is staged', async () => {
    await hour();
    run.updater.offered = '1.9.0';
    await hour();
    run.updater.offered = null;
    await hour();
    expect(news()).toEqual([]);
    expect(run.updater).toMatchObject({
      staged: '2.0.0',
      autoDownload: true,
      autoInstallOnAppQuit: true,
      asked: { checks: 4, downloads: 1 },
    });
  });

  it('leaves a page that loads later to be told what waits', async () => {
    await hour();
    updater.announceToPage();
    expect(news()).toEqual(['launch: downloaded 2.0.0']);
  });

  it('repairs a damaged archive without a word', async () => {
    run.updater.isStagedDamaged = true;
    await hour();
    expect(news()).toEqual([]);
    expect(run.updater).toMatchObject({ staged: '2.0.0', isStagedDamaged: false, asked: { downloads: 2 } });
  });

  it('takes the offer to restart back when the repair fails, and the next one makes it again', async () => {
    run.updater.isStagedDamaged = true;
    run.updater.onDownload = () => Promise.reject(new Error('terminated'));
    await hour();
    expect(news()).toEqual(['periodic: idle']);
    run.updater.onDownload = () => {};
    await hour();
    expect(news().at(-1)).toBe('periodic: downloaded 2.0.0');
  });

  it('shows a newer version', async () => {
    run.updater.offered = '2.1.0';
    await hour();
    expect(news()).toEqual([
      'periodic: available 2.1.0',
      'periodic: downloading 2.1.0 42%',
      'periodic: downloaded 2.1.0',
    ]);
  });

  it('has a quit install nothing once a newer version is offered by hand, until that is there', async () => {
    run.settings.autoDownload = false;
    run.updater.offered = '2.1.0';
    await hour();
    expect(news()).toEqual(['periodic: available 2.1.0']);
    expect(run.updater.autoInstallOnAppQuit).toBe(false);
    await updater.downloadUpdate();
    expect(news()).toEqual(['manual: downloading 2.1.0 42%', 'manual: downloaded 2.1.0']);
    expect(run.updater.autoInstallOnAppQuit).toBe(true);
  });

  it('does not silence the retry after a failed install', async () => {
    await hour();
    run.updater.isStagedDamaged = true;
    await updater.checkForUpdates();
    expect(news()).toEqual([]);
    updater.installUpdate();
    expect(news()).toEqual(['manual: error generic']);
    await updater.checkForUpdates();
    await vi.advanceTimersByTimeAsync(0);
    expect(news()).toEqual([
      'manual: checking',
      'manual: available 2.0.0',
      'manual: downloading 2.0.0 42%',
      'manual: downloaded 2.0.0',
    ]);
  });
});

it('tells of a failure at the start once for each reason, of one that the user asked for always', async () => {
  const answer = run.options.fetchFn;
  run.options.fetchFn = () => Promise.reject(new Error('getaddrinfo ENOTFOUND feed.test'));
  await start();
  expect(news()).toEqual(['launch: checking', 'launch: error network']);
  const updater = await start();
  expect(news()).toEqual(['launch: checking', 'launch: idle']);
  expect(run.store.get('updateFailureRecord')).toEqual({ reason: 'network', version: null, count: 2 });

  const check = updater.checkForUpdates();
  await vi.advanceTimersByTimeAsync(10_000);
  await check;
  expect(news()).toEqual(['manual: checking', 'manual: error network']);
  await hour();
  expect(news()).toEqual(['periodic: checking', 'periodic: idle']);

  // The feed has been reached: the next failure is news again.
  run.options.fetchFn = answer;
  await start();
  expect(run.store.has('updateFailureRecord')).toBe(false);
});

it('leaves a download alone: neither an hourly check nor one of the user disturbs it', async () => {
  run.updater.offered = '2.0.0';
  run.updater.onDownload = () => new Promise(() => {});
  const updater = await start();
  news();
  await updater.checkForUpdates();
  await hour();
  expect(news()).toEqual([]);
  expect(run.updater.asked).toEqual({ checks: 1, downloads: 1 });
  updater.cancelUpdateDownload();
  await vi.advanceTimersByTimeAsync(0);
  expect(news()).toEqual(['launch: available 2.0.0 cancelled']);
});

it('leaves a version whose download was cancelled to the user, also after a restart', async () => {
  run.updater.offered = '2.0.0';
  run.updater.onDownload = () => new Promise(() => {});
  let updater = await start();
  updater.cancelUpdateDownload();
  await hour();
  updater = await start();
  expect(run.updater.asked).toEqual({ checks: 3, downloads: 1 });
  expect(news().slice(3)).toEqual([
    'launch: available 2.0.0 cancelled',
    'periodic: checking',
    'periodic: available 2.0.0 cancelled',
    'launch: checking',
    'launch: available 2.0.0 cancelled',
  ]);

  // Once the user has asked for it, it is fetched like any other.
  run.updater.onDownload = () => Promise.reject(new Error('terminated'));
  await updater.downloadUpdate();
  expect(news().at(-1)).toBe('manual: error generic');
  run.updater.onDownload = () => {};
  await hour();
  expect(news().at(-1)).toBe('periodic: downloaded 2.0.0');
});

it('does nothing in an unpackaged build', async () => {
  run.options.isPackaged = false;
  const updater = await start();
  await updater.checkForUpdates();
  await hour();
  expect(news()).toEqual([]);
  expect(run.updater.asked.checks).toBe(0);
});
