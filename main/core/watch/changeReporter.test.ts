import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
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
  void reporter.watch(dir(), { isIgnored: () => false });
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
  await reporter.watch(dir(), { isIgnored: () => false });
  const accessed = accesses.flatMap(({ mock }) => mock.calls.map(([place]) => place));
  expect(accessed).toContain(path.join(dir(), 'src'));
  expect(accessed).not.toContain(drive);
});

it('reports nothing inside ignored folders on systems that watch them too', async () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  vi.resetModules();
  const { ChangeReporter: Reporter } = await import('./changeReporter');
  const watch = vi.spyOn(fs, 'watch').mockReturnValue({ close() {}, on: vi.fn().mockReturnThis() } as never);
  reporter = new Reporter({ debounceMs: 300, report: (paths) => reports.push(paths) });
  await reporter.watch(dir(), { isIgnored: (folder) => path.basename(folder) === 'node_modules' });
  const onEvent = watch.mock.lastCall!.at(-1) as unknown as fs.WatchListener<string>;
  for (const file of ['app/node_modules/react/index.js', 'app/src/index.js']) onEvent('change', file);
  await vi.advanceTimersByTimeAsync(300);
  expect(reports).toEqual([['app/src/index.js']]);
});
