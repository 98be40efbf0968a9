import fs from 'node:fs';
import path from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { isFsWatchIgnored } from '@/shared/utils/watchIgnores';
import { useTempDir } from '@/test/support/tempDir';
import { ChangeReporter } from './changeReporter';

/** As if a drive in the watched folder never responded. */
vi.mock('../responsiveFolder', () => ({
  requireResponsive: async () => {},
  unresponsiveDrivesIn: async (folder: string) => [path.join(folder, 'drive')],
}));

const dir = useTempDir();
let reports: (string[] | undefined)[];
let reporter: ChangeReporter;

beforeEach(() => {
  vi.useFakeTimers();
  reports = [];
  reporter = new ChangeReporter({ debounceMs: 300, report: (paths) => reports.push(paths) });
});
afterEach(() => {
  reporter.dispose();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('reports a burst once, and endless changes every two seconds', async () => {
  for (const name of ['a', 'b']) reporter.schedule(name);
  await vi.advanceTimersByTimeAsync(200);
  for (const name of ['b', 'c']) reporter.schedule(name);
  await vi.advanceTimersByTimeAsync(300);
  expect(reports).toEqual([['a', 'b', 'c']]);
  for (let time = 0; time < 4500; time += 100) {
    reporter.schedule('server.log');
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(reports).toHaveLength(3);
});

it('never reports two changes at the same time', async () => {
  let finish = () => {};
  const report = vi.fn(() => new Promise<void>((resolve) => (finish = resolve)));
  reporter = new ChangeReporter({ debounceMs: 300, report });
  reporter.schedule('a');
  await vi.advanceTimersByTimeAsync(300);
  reporter.schedule('b');
  await vi.advanceTimersByTimeAsync(5000);
  expect(report.mock.calls).toEqual([[['a']]]);
  finish();
  await vi.advanceTimersByTimeAsync(0);
  expect(report.mock.calls).toEqual([[['a']], [['b']]]);
});

it('watches no subfolders if the user has used up what the system allows, and retries with growing delays', async () => {
  for (const name of ['a', 'b', 'c']) fs.mkdirSync(path.join(dir(), name));
  const isFull = vi.fn((place: string) => place === path.join(dir(), 'c'));
  const open = new Set<string>();
  const openInside = () => [...open].filter((place) => place.startsWith(dir()));
  let change = (_kind: string, _name: string) => {};
  vi.spyOn(fs, 'watch').mockImplementation(((place: string, _options: object, listener: typeof change) => {
    if (isFull(place)) throw Object.assign(new Error('no space left'), { code: 'ENOSPC' });
    open.add(place);
    if (place === dir()) change = listener;
    const watcher = { close: () => open.delete(place), on: () => watcher };
    return watcher;
  }) as unknown as typeof fs.watch);
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  void reporter.subscribeTo(dir(), { isIgnored: () => false, isOutdated: () => false });
  for (const [attempt, delay] of [10_000, 20_000, 40_000].entries()) {
    await expect.poll(() => warn.mock.calls.length).toBe(attempt + 1);
    change('change', 'page.html');
    await vi.advanceTimersByTimeAsync(delay - 1);
    expect([openInside(), reports.splice(0)]).toEqual([[dir()], [['page.html']]]);
    if (attempt === 2) isFull.mockReturnValue(false);
    await vi.advanceTimersByTimeAsync(1 + 300);
  }
  await expect.poll(() => reports).toEqual([undefined]);
  expect(open).toContain(path.join(dir(), 'c'));
});

it('never accesses a drive that does not respond', async () => {
  const drive = path.join(dir(), 'drive');
  for (const folder of [drive, path.join(dir(), 'src')]) fs.mkdirSync(folder);
  const accesses = [
    vi.spyOn(fs, 'watch'),
    ...(['readdir', 'readlink', 'realpath', 'stat'] as const).map((name) => vi.spyOn(fs.promises, name)),
  ];
  await reporter.subscribeTo(dir(), { isIgnored: () => false });
  const accessed = accesses.flatMap(({ mock }) => mock.calls.map(([place]) => place));
  expect(accessed).toContain(path.join(dir(), 'src'));
  expect(accessed).not.toContain(drive);
});

it('follows links that lead to themselves only as often as the system does', async () => {
  const at = (name: number) => path.join(dir(), `${name}`);
  fs.symlinkSync('.', at(0));
  // The last one stands for a billion steps.
  for (let name = 1; name <= 30; name++) fs.symlinkSync(`${name - 1}/${name - 1}`, at(name));
  await reporter.subscribeTo(at(30));
});

it('does not end so many watches at once that the system drops the events of others', async () => {
  const folders = Array.from({ length: 20_000 }, (_, index) => ({ name: `${index}`, isDirectory: () => true }));
  vi.spyOn(fs.promises, 'readdir')
    .mockResolvedValueOnce(folders as never)
    .mockResolvedValue([]);
  let running = 0;
  /** Each watch that ends causes an event, which waits until this process is no longer busy. */
  let waiting = 0;
  let most = 0;
  const end = () => {
    running--;
    if (waiting++ === 0) void setImmediate().then(() => (waiting = 0));
    most = Math.max(most, waiting);
  };
  vi.spyOn(fs, 'watch').mockImplementation(() => {
    running++;
    return { close: end, on: vi.fn().mockReturnThis() } as never;
  });
  await reporter.subscribeTo(dir(), { isIgnored: () => false });
  expect(running).toBeGreaterThan(20_000);
  reporter.dispose();
  await expect.poll(() => running).toBe(0);
  expect(most).toBeLessThan(16_384);
});

it('leaves time for other work while a program changes files without a pause', async () => {
  const files = ['a', 'b'].map((name) => path.join(dir(), name));
  for (const file of files) fs.writeFileSync(file, '');
  let count = 0;
  const change = () => fs.chmodSync(files[count++ % 2]!, 0o600);
  const { watch } = fs;
  vi.spyOn(fs, 'watch').mockImplementation(((place: string, options: object, listener: fs.WatchListener<string>) =>
    watch(place, options, (kind, name) => {
      listener(kind, name);
      if (count < 50_000) change();
    })) as typeof fs.watch);
  await reporter.subscribeTo(dir(), { isIgnored: () => false });
  change();
  await expect.poll(() => count).toBeGreaterThan(1);
  expect(count).toBeLessThan(20_000);
});

it('watches as little as possible on macOS, where each watch sees everything inside its folder', async () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  vi.resetModules();
  const { ChangeReporter: Reporter } = await import('./changeReporter');
  const watch = vi.spyOn(fs, 'watch').mockReturnValue({ close() {}, on: vi.fn().mockReturnThis() } as never);
  reporter = new Reporter({ debounceMs: 300, report: (paths) => reports.push(paths) });
  fs.mkdirSync(path.join(dir(), 'project'));
  fs.symlinkSync('project', path.join(dir(), 'link'));
  await reporter.subscribeTo(path.join(dir(), 'link'), { isIgnored: isFsWatchIgnored, isOutdated: () => false });
  expect(watch.mock.calls.map(([place]) => place)).toEqual([dir(), path.join(dir(), 'project')]);
  const onEvent = watch.mock.lastCall!.at(-1) as unknown as fs.WatchListener<string>;
  for (const file of ['app/node_modules/react/index.js', 'app/src/index.js']) onEvent('change', file);
  await vi.advanceTimersByTimeAsync(300);
  expect(reports).toEqual([['app/src/index.js']]);
});
