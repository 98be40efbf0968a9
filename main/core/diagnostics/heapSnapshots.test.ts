// Heap snapshots as files: which ones are replaced, what triggers them, and what remains of a failed one.
import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { AppWindow, MenuItem, Page } from '@/shell/contract';
import { useTempDir } from '@/test/support/tempDir';
import { setCurrentWindow } from '../window/mainWindow';
import {
  captureAllHeapSnapshots,
  captureRendererHeapSnapshot,
  installHeapSnapshotMenu,
  isHeapSnapshotEnabled,
  maybeAutoCaptureHeapSnapshot,
  resetAutoCapture,
} from './heapSnapshots';

// A real snapshot of the test process would take long, and its content doesn't matter here.
vi.mock('node:v8', async (original) => ({
  ...(await original<object>()),
  // The capture renames this file afterwards, so it must exist.
  writeHeapSnapshot: (file: string) => fs.writeFileSync(file, '{}'),
}));

const dir = useTempDir();
/**
 * Sorted, `renderer-12-` comes before `renderer-123-`, because a hyphen sorts before a digit.
 */
const snapshots = () => fs.readdirSync(path.join(dir(), 'heap-snapshots')).toSorted();
const takeHeapSnapshot = vi.fn<Page['takeHeapSnapshot']>();
/**
 * The process id is known at once, so `findPid` doesn't wait.
 */
const page = (pid: number) => ({ getPid: () => pid, takeHeapSnapshot }) as Partial<Page> as Page;

beforeEach(() => {
  vi.stubEnv('VEXEL_DESKTOP_CONFIG_DIR', dir());
  takeHeapSnapshot.mockReset().mockImplementation(async (onChunk) => ['{"a"', ':1}'].forEach(onChunk));
  setCurrentWindow({ page: page(12) } as Partial<AppWindow> as AppWindow);
  // The flag for the automatic capture belongs to the module and would otherwise carry over from
  // test to test.
  resetAutoCapture();
});
afterEach(() => {
  setCurrentWindow(null);
  vi.unstubAllEnvs();
});

it('replaces earlier snapshots of the same processes, and shares a running capture', async () => {
  // The id 123 starts with 12. Deleting the earlier files of page 12 must not match this one,
  // which is why the compared prefix ends with a hyphen.
  const other = (await captureRendererHeapSnapshot(page(123)))!;
  await captureAllHeapSnapshots();
  const first = snapshots();
  await Promise.all([captureAllHeapSnapshots(), captureAllHeapSnapshots()]);
  // One call for page 123, one for the first full capture, and one that the two parallel captures
  // share.
  expect(takeHeapSnapshot).toHaveBeenCalledTimes(3);
  const names = snapshots();
  expect(names).toEqual([
    expect.stringMatching(/^main-[\dTZ-]+\.heapsnapshot$/),
    expect.stringMatching(/^renderer-12-[\dTZ-]+\.heapsnapshot$/),
    path.basename(other),
  ]);
  expect(names.filter((name) => first.includes(name))).toEqual([path.basename(other)]);
  expect(fs.readFileSync(other, 'utf8')).toBe('{"a":1}');
  // The mask keeps the permissions of the group and of others: 0o600 gives 0, while 0o644 would
  // give 0o044.
  expect(fs.statSync(other).mode & 0o077).toBe(0);
});

// The write buffer may hold 256 * 1024 ** 2 = 2 ** 28 bytes, so the single chunk in the second
// case exceeds it by one byte.
it.each<[string, Page['takeHeapSnapshot']]>([
  ['the page dies', (onChunk) => (onChunk('{'), Promise.reject(new Error('gone')))],
  // The page's snapshot never ends here, and the capture must not wait for it.
  ['the disk is too slow', (onChunk) => (onChunk('x'.repeat(2 ** 28 + 1)), new Promise(() => {}))],
  [
    'the file cannot be written',
    (onChunk) => {
      // The stream hasn't opened its file yet, so opening it fails. That error must end the
      // capture, as the promise below never settles.
      fs.rmSync(path.join(dir(), 'heap-snapshots'), { recursive: true });
      onChunk('{');
      return new Promise(() => {});
    },
  ],
])('leaves no file if %s', async (_case, take) => {
  takeHeapSnapshot.mockImplementation(take);
  expect(await captureRendererHeapSnapshot(page(12))).toBeNull();
  // In the last case the folder itself is gone and can't be listed.
  expect(fs.existsSync(path.join(dir(), 'heap-snapshots')) ? snapshots() : []).toEqual([]);
});

it('captures automatically if memory use is very high, but only once until the next manual capture', async () => {
  const gib2 = 2 ** 31;
  // External memory triggers at exactly 2 ** 31 bytes, but a process must exceed its trigger:
  // 4,194,304 KB / 1024 = 4096 MB is not enough, and one more KB is. A trigger that is not a
  // positive number turns this check off, however high the use.
  const cases: [external: number, processKb: number, trigger: string, captures: boolean][] = [
    [gib2 - 1, 0, '', false],
    [gib2, 0, '', true],
    [0, 4_194_305, '4096', true],
    [0, 4_194_304, '4096', false],
    ...['abc', '0', '-5'].map((trigger): [number, number, string, boolean] => [0, 2 ** 40, trigger, false]),
  ];
  for (const [external, processKb, trigger, captures] of cases) {
    vi.stubEnv('VEXEL_HEAP_SNAPSHOT_PROC_TRIGGER_MB', trigger);
    takeHeapSnapshot.mockClear();
    resetAutoCapture();
    for (let sample = 0; sample < 2; sample += 1) {
      maybeAutoCaptureHeapSnapshot(external, processKb);
      // In the first sample this joins the automatic capture that is already running, so the two
      // make one call.
      if (captures) await captureAllHeapSnapshots();
    }
    // The second sample starts no automatic capture, so the second call comes from the explicit capture above.
    expect(takeHeapSnapshot, `${external} ${processKb} ${trigger}`).toHaveBeenCalledTimes(captures ? 2 : 0);
  }
});

it('can be turned on and off, and adds its menu to that of the application', () => {
  const menus = { setApplicationMenu: vi.fn<(template: MenuItem[]) => void>(), popup: vi.fn() };
  for (const [value, isPackaged, enabled] of [
    ['', true, false],
    ['1', true, true],
    ['', false, true],
    ['0', false, false],
  ] as const) {
    vi.stubEnv('VEXEL_HEAP_SNAPSHOT', value);
    expect(isHeapSnapshotEnabled(isPackaged)).toBe(enabled);
  }
  // The last value of the loop, `0`, is still set, so no menu may be installed.
  installHeapSnapshotMenu({ menus });
  expect(menus.setApplicationMenu).not.toHaveBeenCalled();
  vi.stubEnv('VEXEL_HEAP_SNAPSHOT', '1');
  installHeapSnapshotMenu({ menus });
  const items = menus.setApplicationMenu.mock.calls[0]![0].flatMap(({ submenu = [] }) => submenu);
  expect(items).toContainEqual({ role: 'toggleFullScreen' });
  // The Debug menu is appended after the application's own menus, so its only entry comes last.
  expect(items.at(-1)?.shortcut).toEqual({ key: 'h', ctrlOrCmd: true, shift: true });
});
