// If a browser finds the disk full when it starts, it deletes everything that its pages have stored, including the
// user's drafts. So each profile contains a file that reserves some space. If the disk is full at startup, a part of
// this space is freed for the browser.
import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import { join } from 'node:path';

/** The browser needs about 64 KB to start. This is more, because other programs write to the disk at the same time. */
const START_BYTES = 256 * 1024;
/** Enough for several starts. */
const HELD_BYTES = 4 * START_BYTES;

export function provideReservedSpace(profileDir: string): void {
  const file = join(profileDir, 'room for a start');
  try {
    const held = fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0;
    const { bavail, bsize } = fs.statfsSync(profileDir);
    const free = bavail * bsize;
    if (free < START_BYTES) fs.truncateSync(file, Math.max(held - START_BYTES, 0));
    else if (held < HELD_BYTES && free > 2 * HELD_BYTES) {
      // Random data, because some disks compress files and would not reserve the full size.
      fs.promises.writeFile(file, randomBytes(HELD_BYTES), { mode: 0o600 }).catch(() => {});
    }
  } catch {
    // The browser then starts with the space that is available.
  }
}
