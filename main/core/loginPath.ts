// Programs that are started from the desktop often have a minimal PATH. Before any child process starts, PATH is
// replaced with the one that the user's login shell reports, or with one that is built from the usual folders.
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { captureLoginPath, captureNativePath, readShellPath } from './pathCapture';

/** The shell may be slow, so startup continues while it runs. Don't start a child process before this has finished. */
export async function initPath(): Promise<void> {
  await captureNativePath();
  const reported = await captureLoginPath();
  if (reported) process.env.PATH = reported;
  else await fixPath();
}

/** Builds PATH from the folders that exist, sets it and returns it. */
export async function fixPath(): Promise<string> {
  const current = process.env.PATH ?? '';
  if (process.platform === 'win32') return current;
  const home = os.homedir();
  const fnmRoot = process.env.FNM_DIR || path.join(home, '.local/share/fnm');
  const nvmRoot = process.env.NVM_DIR || path.join(home, '.nvm');
  const candidates = [
    ...current.split(path.delimiter),
    ...((await probeLoginShellPath())?.split(path.delimiter) ?? []),
    path.join(fnmRoot, 'aliases/default/bin'),
  ];
  scanVersionDirs(path.join(fnmRoot, 'node-versions'), 'installation/bin', candidates);
  scanVersionDirs(path.join(nvmRoot, 'versions/node'), 'bin', candidates);
  candidates.push('/opt/homebrew/bin', '/opt/homebrew/sbin', '/usr/local/bin', '/usr/local/sbin');
  candidates.push(...['.volta/bin', '.bun/bin', '.local/bin', '.cargo/bin'].map((dir) => path.join(home, dir)));
  const kept = new Set(candidates.map((dir) => dir.trim()).filter((dir) => dir !== '' && isDirectory(dir)));
  process.env.PATH = [...kept].join(path.delimiter);
  return process.env.PATH;
}

/** Some profiles fail only in interactive shells. */
export const probeLoginShellPath = (): Promise<string | undefined> => readShellPath(process.env.SHELL || '/bin/sh');

/** Adds the program folder of every version that a version manager has installed. */
export function scanVersionDirs(versionsDir: string, subDir: string, dirs: string[]): void {
  try {
    for (const entry of fs.readdirSync(versionsDir, { withFileTypes: true })) {
      if (entry.isDirectory()) dirs.push(path.join(versionsDir, entry.name, subDir));
    }
  } catch {
    // This version manager isn't in use.
  }
}

function isDirectory(dir: string): boolean {
  try {
    return fs.statSync(dir).isDirectory();
  } catch {
    return false;
  }
}
