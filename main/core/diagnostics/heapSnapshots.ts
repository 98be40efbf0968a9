// Heap snapshots of the main process and the window's page, for finding memory leaks. They are taken from the Debug
// menu, or once automatically if memory use is very high. A snapshot contains everything that the process knows, so its
// file is private.
import fs from 'node:fs';
import { readdir, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { writeHeapSnapshot } from 'node:v8';
import { IS_PACKAGED } from '@/shared/constants/build';
import type { MenuItem, Page, Shell } from '@/shell/contract';
import { createLogger } from '../logging';
import { desktopPaths } from '../paths';
import { makePrivateDir, PRIVATE_FILE_MODE } from '../privateFiles';
import { buildApplicationMenuTemplate, getCurrentWindow } from '../window/mainWindow';

const log = createLogger('heapSnapshot');

const AUTO_CAPTURE_THRESHOLD_BYTES = 2 * 1024 ** 3;
/** How much of a page's snapshot may wait to be written to disk. */
const MAX_SNAPSHOT_WRITE_BUFFER_BYTES = 256 * 1024 ** 2;
/**
 * The shell only starts looking for a page's process when its id is first requested, so the id may not be known yet.
 */
const PID_TRIES = 20;
const PID_POLL_MS = 100;

export function isHeapSnapshotEnabled(isPackaged = IS_PACKAGED): boolean {
  const choice = process.env.VEXEL_HEAP_SNAPSHOT ?? '';
  if (['1', 'true'].includes(choice)) return true;
  return !['0', 'false'].includes(choice) && !isPackaged;
}

// ---- Capturing. If this fails, the error is logged and the result is null.

/** Blocks the whole application while it runs. */
export function captureMainHeapSnapshot(): Promise<string | null> {
  return capture('main', 'main', (file) => void writeHeapSnapshot(file));
}

export async function captureRendererHeapSnapshot(page: Page): Promise<string | null> {
  return capture('renderer', `renderer-${await findPid(page)}`, (file) => writePageSnapshot(page, file));
}

async function findPid(page: Page): Promise<number | 'unknown'> {
  for (let tries = 0; tries < PID_TRIES && page.getPid() === undefined; tries += 1) await delay(PID_POLL_MS);
  return page.getPid() ?? 'unknown';
}

async function capture(
  kind: 'main' | 'renderer',
  prefix: string,
  write: (file: string) => void | Promise<void>,
): Promise<string | null> {
  if (!isHeapSnapshotEnabled()) return null;
  const dir = desktopPaths.heapSnapshotsDir();
  const file = path.join(dir, `${prefix}-${new Date().toISOString().replace(/[:.]/g, '-')}.heapsnapshot`);
  // A partial snapshot must not look like a complete one. If the application crashes now, the next startup removes it.
  const partial = `${file}.${process.pid}.tmp`;
  try {
    await makePrivateDir(dir);
    await deletePrevious(dir, prefix);
  } catch (error) {
    log.error(`${kind} heap snapshot prep failed`, error);
    return null;
  }
  try {
    await write(partial);
    await rename(partial, file);
    log.info(`${kind} heap snapshot written: ${file}`);
    return file;
  } catch (error) {
    log.error(`${kind} heap snapshot failed`, error);
    await rm(partial, { force: true }).catch(() => {});
    return null;
  }
}

async function deletePrevious(dir: string, prefix: string): Promise<void> {
  const names = (await readdir(dir)).filter((name) => name.startsWith(`${prefix}-`) && name.endsWith('.heapsnapshot'));
  for (const name of names) await rm(path.join(dir, name), { force: true }).catch(() => {});
}

async function writePageSnapshot(page: Page, file: string): Promise<void> {
  const output = fs.createWriteStream(file, { mode: PRIVATE_FILE_MODE });
  const closed = new Promise<void>((resolve) => output.once('close', resolve));
  let fail!: (error: Error) => void;
  const failed = new Promise<never>((_, reject) => (fail = reject));
  output.once('error', (error) => {
    log.error('renderer heap snapshot write failed', error);
    fail(new Error('renderer heap snapshot write failed'));
  });
  const onChunk = (chunk: string) => {
    // The page sends its whole snapshot, even if the rest is no longer needed.
    if (output.destroyed) return;
    output.write(chunk);
    if (output.writableLength <= MAX_SNAPSHOT_WRITE_BUFFER_BYTES) return;
    fail(new Error('renderer heap snapshot aborted: write backlog exceeded cap'));
    output.destroy();
  };
  try {
    await Promise.race([page.takeHeapSnapshot(onChunk), failed]);
    output.end();
    await Promise.race([closed, failed]);
  } finally {
    output.destroy();
    await closed;
  }
}

let running: Promise<void> | undefined;

/** Captures the main process and then the page. Calls during a capture share its result. */
export function captureAllHeapSnapshots(): Promise<void> {
  running ??= captureAll().finally(() => (running = undefined));
  return running;
}

async function captureAll(): Promise<void> {
  await captureMainHeapSnapshot();
  const window = getCurrentWindow();
  if (window) await captureRendererHeapSnapshot(window.page);
}

// ---- Automatic capture, once

let hasAutoCaptured = false;

export function resetAutoCapture(): void {
  hasAutoCaptured = false;
}

/** Called with each memory sample. */
export function maybeAutoCaptureHeapSnapshot(externalBytes: number, maxProcessKb: number): void {
  if (hasAutoCaptured || !isHeapSnapshotEnabled()) return;
  const heapUsedMb = process.memoryUsage().heapUsed / 1024 ** 2;
  const isDue =
    externalBytes >= AUTO_CAPTURE_THRESHOLD_BYTES ||
    exceeds(heapUsedMb, process.env.VEXEL_HEAP_SNAPSHOT_HEAP_USED_TRIGGER_MB) ||
    exceeds(maxProcessKb / 1024, process.env.VEXEL_HEAP_SNAPSHOT_PROC_TRIGGER_MB);
  if (!isDue) return;
  hasAutoCaptured = true;
  const external = `${(externalBytes / 1024 ** 3).toFixed(1)}GB`;
  log.warn(
    `external memory ${external} (heapUsed ${Math.round(heapUsedMb)}MB) crossed snapshot trigger — capturing heap snapshots`,
  );
  void captureAllHeapSnapshots();
}

const exceeds = (megabytes: number, trigger: string | undefined): boolean =>
  Number(trigger) > 0 && megabytes > Number(trigger);

// ---- Manual capture

const DEBUG_MENU: MenuItem = {
  label: 'Debug',
  submenu: [
    {
      label: 'Capture heap snapshot (main + renderers)',
      shortcut: { key: 'h', ctrlOrCmd: true, shift: true },
      click: () => {
        resetAutoCapture();
        void captureAllHeapSnapshots();
      },
    },
  ],
};

/** Adds the Debug menu to the application's menu. */
export function installHeapSnapshotMenu(shell: Pick<Shell, 'menus'>): void {
  if (!isHeapSnapshotEnabled()) return;
  shell.menus.setApplicationMenu([...buildApplicationMenuTemplate(), DEBUG_MENU]);
  log.info('heap snapshot Debug menu installed');
}
