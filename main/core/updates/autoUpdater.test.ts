// Checks, downloads and their failures, with a scripted updater and a fake clock.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { type CrashReportClient, provideCrashReportClient } from '@/main/core/diagnostics/crashReports';
import { AutoUpdater } from './autoUpdater';
import { classifyUpdateError } from './failures';
import { updaterOptions } from './testing/scriptedUpdater';

let run: ReturnType<typeof updaterOptions>;
let reported: unknown[];

beforeEach(() => {
  vi.useFakeTimers();
  run = updaterOptions();
  reported = [];
  provideCrashReportClient({
    captureException: (error: unknown) => reported.push(error),
    captureLog() {},
  } as unknown as CrashReportClient);
});
afterEach(() => {
  vi.useRealTimers();
  provideCrashReportClient(null);
});

const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000);
const newStatuses = () => run.shown.splice(0);

async function start(): Promise<AutoUpdater> {
  const updater = new AutoUpdater(run.options);
  void updater.start();
  await seconds(0);
  return updater;
}

describe('the request to the feed before a check', () => {
  /** Answers with these statuses, then repeats the last one. Returns the requests with their times in seconds. */
  function feedAnswers(...statuses: (number | Error)[]) {
    const requests: [method: string | undefined, url: unknown, second: number][] = [];
    const begin = Date.now();
    run.options.fetchFn = async (url, init) => {
      requests.push([init?.method, url, (Date.now() - begin) / 1000]);
      const status = statuses[Math.min(requests.length, statuses.length) - 1];
      if (status instanceof Error) throw status;
      return new Response(null, { status });
    };
    return requests;
  }

  it('is sent up to four times if the server fails', async () => {
    const requests = feedAnswers(503, 503, 503, 200);
    run.settings.channel = 'canary';
    await start();
    await seconds(6.5);
    const file = `http://feed.test/${process.platform === 'linux' ? 'canary-linux.yml' : 'canary.yml'}`;
    expect(requests).toEqual([0, 0.5, 1.5, 6.5].map((second) => ['HEAD', file, second]));
    expect(newStatuses()).toEqual(['launch: checking', 'launch: idle']);
  });

  it.each<[answer: number | Error, attempts: number, reason: string, reports: number]>([
    [404, 1, 'generic', 1],
    [503, 4, 'network', 0],
    [new TypeError('fetch failed', { cause: new Error('getaddrinfo ENOTFOUND feed.test') }), 4, 'network', 0],
  ])('ends the check if it fails: %s', async (answer, attempts, reason, reports) => {
    const requests = feedAnswers(answer);
    await start();
    await seconds(10);
    expect(requests).toHaveLength(attempts);
    expect(newStatuses()).toEqual(['launch: checking', `launch: error ${reason}`]);
    expect(reported).toHaveLength(reports);
    expect(run.updater.asked.checks).toBe(0);
  });
});

it('runs one check at a time, and only after the download of the last one has finished', async () => {
  run.updater.offered = '2.0.0';
  let downloaded = () => {};
  run.updater.onDownload = () => new Promise<void>((resolve) => (downloaded = resolve));
  const updater = await start();
  void updater.checkForUpdates('manual');
  void updater.checkForUpdates('periodic');
  await seconds(60);
  expect(newStatuses()).toEqual(['launch: checking', 'launch: available 2.0.0', 'launch: downloading 2.0.0 42%']);
  expect(updater.isCheckInFlight()).toBe(true);
  downloaded();
  await seconds(0);
  expect(newStatuses()).toEqual([
    'launch: downloaded 2.0.0',
    ...['manual', 'periodic'].flatMap((source) => [
      `${source}: checking`,
      `${source}: available 2.0.0`,
      `${source}: downloaded 2.0.0`,
    ]),
  ]);
  expect(updater.isCheckInFlight()).toBe(false);
});

it('gives up a check without an answer, but can still cancel the download that a late answer starts', async () => {
  run.updater.offered = '2.0.0';
  run.updater.onDownload = () => new Promise(() => {});
  run.updater.onCheck = () => new Promise((resolve) => setTimeout(resolve, 20_000));
  const updater = await start();
  await seconds(15);
  expect(newStatuses()).toEqual(['launch: checking', 'launch: error network']);
  await seconds(5);
  expect(newStatuses()).toEqual(['launch: available 2.0.0', 'launch: downloading 2.0.0 42%']);
  updater.cancelUpdateDownload();
  await seconds(0);
  expect(newStatuses()).toEqual(['launch: available 2.0.0 cancelled']);
});

it('reports a failure once, even if both the event and the download report it', async () => {
  run.updater.offered = '2.0.0';
  run.updater.onDownload = () => Promise.reject(new Error('The archive is damaged.'));
  await start();
  expect(newStatuses().slice(3)).toEqual(['launch: error generic']);
  expect(reported).toHaveLength(1);
});

it.each([true, false])(
  'downloads again after the user has cancelled, with automatic download %s',
  async (autoDownload) => {
    run.settings.autoDownload = autoDownload;
    run.updater.offered = '2.0.0';
    run.updater.onDownload = () => new Promise(() => {});
    const updater = await start();
    if (!autoDownload) void updater.downloadUpdate();
    await seconds(0);
    newStatuses();
    updater.cancelUpdateDownload();
    await seconds(0);
    expect(newStatuses()).toEqual([`${autoDownload ? 'launch' : 'manual'}: available 2.0.0 cancelled`]);

    run.updater.onDownload = () => {};
    // The second click joins the first.
    await Promise.all([updater.downloadUpdate(), updater.downloadUpdate()]);
    await seconds(0);
    expect(newStatuses()).toEqual([
      'manual: available 2.0.0',
      'manual: downloading 2.0.0 42%',
      'manual: downloaded 2.0.0',
    ]);
    expect(run.updater.asked).toEqual({ checks: 2, downloads: 2 });
    updater.cancelUpdateDownload();
    await seconds(0);
    expect(newStatuses()).toEqual([]);
  },
);

it.each([
  [undefined, []],
  ['1.2.0', ['launch: updated 1.3.0']],
  ['1.3.0', []],
  ['1.4.0', []],
  ['garbage', []],
])('compares the running version at startup with the last one: %s', async (known, statuses) => {
  if (known) run.store.set('lastKnownVersion', known);
  await start();
  expect(newStatuses()).toEqual([...statuses, 'launch: checking', 'launch: idle']);
  expect(run.store.get('lastKnownVersion')).toBe('1.3.0');
});

it('reports at startup that the last exit did not install the update', async () => {
  run.updater.failedInstall = '2.0.0';
  await start();
  expect(newStatuses()).toEqual(['launch: error 2.0.0 installFailed', 'launch: checking', 'launch: idle']);
});

it('does not check for updates if it could not replace the application', async () => {
  run.options.isBundleDirWritable = async () => false;
  await start();
  expect(newStatuses()).toEqual(['launch: checking', 'launch: error authorizationDenied']);
  expect(run.updater.asked.checks).toBe(0);
});

describe('a failure', () => {
  it.each([
    ['Cannot update while running on a Read-Only Volume (OSStatus error -60005)', 'readOnlyVolume'],
    ['Command failed: tar -xozf a.tar.gz\ntar: a: Cannot write: No space left on device', 'diskFull'],
    ['The operation failed. (OSStatus error -60005.)', 'authorizationDenied'],
    ['OSStatus: -60007', 'authorizationDenied'],
    ['OSStatus error -60006', 'authorizationFailed'],
    ['OSStatus error -600061', 'generic'],
    ['net::ERR_HTTP2_PROTOCOL_ERROR', 'network'],
    ['HTTP 502', 'network'],
    ['HTTP 404', 'generic'],
    ['write ENOSPC', 'diskFull'],
  ])('that says "%s" counts as %s', (message, reason) => {
    expect(classifyUpdateError(new Error(message))).toBe(reason);
  });

  it('of a real request counts as a network problem, whatever its message says', async () => {
    vi.useRealTimers();
    const server = createServer((request, response) => {
      if (request.url === '/cut-off') response.writeHead(200, { 'content-length': 9 }).write('half');
      setImmediate(() => request.socket.destroy());
    });
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    const { port } = server.address() as AddressInfo;
    const failureOf = (path: string) =>
      fetch(`http://127.0.0.1:${port}${path}`)
        .then((response) => response.text())
        .catch((error: unknown) => error);
    const failures = [await failureOf('/cut-off'), await failureOf('/no-answer')];
    await new Promise((resolve) => server.close(resolve));
    // `localhost` has two addresses if the system supports both.
    failures.push(await fetch(`http://localhost:${port}`).catch((error: unknown) => error));
    expect(failures.map(classifyUpdateError)).toEqual(['network', 'network', 'network']);
  });
});
