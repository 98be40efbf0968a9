// The application's own data contains conversations and keys, so other users of the machine must not be able to read
// it. Its folders are created here, and its files are written by `atomicWrite.ts`. The user's projects keep their
// normal permissions.
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';

export const PRIVATE_FILE_MODE = 0o600;
export const PRIVATE_DIR_MODE = 0o700;
const STICKY = 0o1000;

/** Creates the folder and its parents. If the folder exists, other users lose their access to it. */
export async function makePrivateDir(dir: string): Promise<void> {
  await fs.promises.mkdir(dir, { recursive: true, mode: PRIVATE_DIR_MODE });
  restrictToUser(dir);
}

export function makePrivateDirSync(dir: string): void {
  fs.mkdirSync(dir, { recursive: true, mode: PRIVATE_DIR_MODE });
  restrictToUser(dir);
}

/**
 * Removes the access of other users. Doesn't change the home folder or a folder that all users share, because an
 * environment variable can make either of them the data folder. Never throws.
 */
export function restrictToUser(dir: string): void {
  try {
    const { mode } = fs.statSync(dir);
    if ((mode & 0o077) === 0 || mode & STICKY || path.resolve(dir) === os.homedir()) return;
    fs.chmodSync(dir, mode & PRIVATE_DIR_MODE);
  } catch {
    // The folder doesn't exist yet, or its disk is read-only or doesn't support permissions.
  }
}
