// Chooses the folder for a browser's profile.
import { cpSync, existsSync, mkdirSync } from 'node:fs';
import { userInfo } from 'node:os';
import { join, relative } from 'node:path';
import { snapName } from './findBrowser.mjs';

/** The part of a profile that contains the text that the user has typed and not sent yet. */
const PAGE_STORAGE = 'Default/Local Storage';

/**
 * Returns the usual folder, or another one if the browser is a snap that can't use it. In the home folder of the user's
 * account, a snap can use its own folder and those that aren't hidden. It can't use other places.
 */
export function profileDirFor(program: string, usualDir: string, accountHome = () => userInfo().homedir): string {
  const snap = snapName(program);
  if (!snap) return usualDir;
  const home = accountHome();
  if (!/^(\.|snap\/)/.test(relative(home, usualDir))) return usualDir;
  // The usual folder is part of the path, because several instances of the application can't share a profile.
  const dir = join(home, 'snap', snap, 'common/vexel-tavrin', usualDir);
  if (!existsSync(dir)) {
    mkdirSync(dir, { recursive: true, mode: 0o700 });
    // Another browser may have drawn the window until now.
    const typed = join(usualDir, PAGE_STORAGE);
    if (existsSync(typed)) cpSync(typed, join(dir, PAGE_STORAGE), { recursive: true });
  }
  return dir;
}
