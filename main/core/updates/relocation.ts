// Moves the application to the user's own Applications folder on macOS, where it can update itself without an
// administrator, and restarts it there.
import { execFile } from 'node:child_process';
import fs from 'node:fs/promises';
import path from 'node:path';
import { promisify } from 'node:util';
import { errorMessage, isEnoent, loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import type { RelocationResult } from '@/shared/types/updates';

const log = createLogger('appRelocation');

export interface RelocationDeps {
  isPackaged: boolean;
  platform: NodeJS.Platform;
  /** The running program inside its bundle. */
  exePath(): string;
  homePath(): string;
  copyDir(source: string, destination: string): Promise<unknown>;
  /** Starts the given program after this one has quit. */
  relaunch(execPath: string): void;
  quit(): void;
}

/** Returns the folder `<name>.app`, which contains `Contents/MacOS/<program>`. */
const appBundleDir = (exePath: string): string => path.resolve(exePath, '../../..');

/** Whether this user may replace the application. On other systems, the shell's updater finds that out itself. */
export const isBundleDirWritable = async (exePath: string): Promise<boolean> =>
  process.platform !== 'darwin' ||
  fs.access(appBundleDir(exePath), fs.constants.W_OK).then(
    () => true,
    () => false,
  );

/** Copies a bundle including its links, permissions and signature. */
export const copyBundle = (source: string, destination: string): Promise<unknown> =>
  promisify(execFile)('ditto', [source, destination]);

export interface RelocationService {
  moveToUserApplications(): Promise<RelocationResult>;
}

/** A call during a move returns the result of that move. */
export function createRelocationService(deps: RelocationDeps): RelocationService {
  let moving: Promise<RelocationResult> | undefined;
  return {
    moveToUserApplications: () =>
      (moving ??= moveToUserApplications(deps).finally(() => {
        moving = undefined;
      })),
  };
}

async function moveToUserApplications(deps: RelocationDeps): Promise<RelocationResult> {
  if (!deps.isPackaged || deps.platform !== 'darwin') {
    return {
      ok: false,
      reason: 'notSupported',
      message: 'Relocation only applies to a packaged macOS build.',
    };
  }
  const exePath = deps.exePath();
  const bundleDir = appBundleDir(exePath);
  const applications = path.join(deps.homePath(), 'Applications');
  const destination = path.join(applications, path.basename(bundleDir));
  // An incomplete copy must not look like the application.
  const unfinished = path.join(applications, `.${path.basename(bundleDir)}.unfinished`);
  try {
    await fs.mkdir(applications, { recursive: true });
    if (await exists(destination)) {
      log.warn('relocation destination already exists:', destination);
      return { ok: false, reason: 'destinationExists', destination };
    }
    log.info('copying bundle to', destination);
    await fs.rm(unfinished, { recursive: true, force: true });
    await deps.copyDir(bundleDir, unfinished);
    await fs.rename(unfinished, destination);
  } catch (error) {
    log.error('relocation copy failed:', loggedMessage(error));
    await fs.rm(unfinished, { recursive: true, force: true }).catch(() => {});
    return { ok: false, reason: 'error', message: errorMessage(error) };
  }
  const newExePath = path.join(destination, 'Contents', 'MacOS', path.basename(exePath));
  log.info('relaunching from relocated bundle:', newExePath);
  deps.relaunch(newExePath);
  deps.quit();
  return { ok: true, destination };
}

const exists = (file: string): Promise<boolean> =>
  fs.lstat(file).then(
    () => true,
    (error: unknown) => {
      if (isEnoent(error)) return false;
      throw error;
    },
  );
