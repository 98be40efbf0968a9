// Chooses the folder for a browser's profile.
import { cpSync, mkdirSync, renameSync, rmSync, statSync, utimesSync } from 'node:fs';
import { userInfo } from 'node:os';
import { join, relative } from 'node:path';
import { snapName } from './findBrowser.mjs';

/** The part of a profile that contains the page's preferences and unfinished forms. */
const PAGE_STORAGE = 'Default/Local Storage';

/**
 * Returns the usual folder, or another one if the browser is a snap that can't use it. In the home folder of the user's
 * account, a snap can use its own folder and those that aren't hidden. It can't use other places.
 */
export function profileDirFor(program: string, usualDir: string, accountHome = () => userInfo().homedir): string {
  const snap = snapName(program);
  // The usual folder is part of the path, because several instances of the application can't share a profile.
  const snapDir = (name: string) => join(accountHome(), 'snap', name, 'common/vexel-tavrin', usualDir);
  const dir = snap && /^(\.|snap\/)/.test(relative(accountHome(), usualDir)) ? snapDir(snap) : usualDir;
  try {
    // Another browser may have drawn the window until now.
    takePageStorage(dir === usualDir ? snapDir('chromium') : usualDir, dir);
  } catch {
    // They stay in the other profile. That is better than no window.
  }
  return dir;
}

/** Copies the page's storage if the other profile was used more recently. */
function takePageStorage(otherDir: string, dir: string): void {
  if (lastUse(otherDir) <= lastUse(dir)) return;
  const storage = join(dir, PAGE_STORAGE);
  mkdirSync(join(dir, 'Default'), { recursive: true, mode: 0o700 });
  cpSync(join(otherDir, PAGE_STORAGE), `${storage}.new`, { recursive: true, preserveTimestamps: true });
  rmSync(storage, { recursive: true, force: true });
  renameSync(`${storage}.new`, storage);
  // If the clock was ahead when the other profile was last used, it would still look newer at the next start.
  utimesSync(usedFile(otherDir), new Date(), new Date());
}

/** Chromium creates this file again whenever it opens the storage. */
const usedFile = (profileDir: string): string => join(profileDir, PAGE_STORAGE, 'leveldb/LOG');

const lastUse = (profileDir: string): number => statSync(usedFile(profileDir), { throwIfNoEntry: false })?.mtimeMs ?? 0;
