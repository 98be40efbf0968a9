// The application's own data holds conversations and keys, so no other user of the machine may read it. Its folders
// are made here and its files written by `atomicWrite.ts`; the user's projects keep their ordinary rights.
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';

export const PRIVATE_FILE_MODE = 0o600;
export const PRIVATE_DIR_MODE = 0o700;
const STICKY = 0o1000;

/** Creates the folder with its parents, or closes the one that is there. */
export async function makePrivateDir(dir: string): Promise<void> {
  await fs.promises.mkdir(dir, { recursive: true, mode: PRIVATE_DIR_MODE });
  closeToOthers(dir);
}

export function makePrivateDirSync(dir: string): void {
  fs.mkdirSync(dir, { recursive: true, mode: PRIVATE_DIR_MODE });
  closeToOthers(dir);
}

/** Never fails. The environment can point the data at the home folder or at one that all users share: those stay. */
export function closeToOthers(dir: string): void {
  try {
    const { mode } = fs.statSync(dir);
    if ((mode & 0o077) === 0 || mode & STICKY || path.resolve(dir) === os.homedir()) return;
    fs.chmodSync(dir, mode & PRIVATE_DIR_MODE);
  } catch {
    // It is not there yet, or on a disk that is read-only or knows no rights.
  }
}
