// A browser that finds the disk full when it starts throws away all that its pages have stored, such as the drafts of the
// user. So each profile holds some room, of which a start on a full disk gives its browser a part.
import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import { join } from 'node:path';

/** A start needs some 64 KB, and is not alone on the disk. */
const START_BYTES = 256 * 1024;
/** Enough for several starts. */
const HELD_BYTES = 4 * START_BYTES;

export function provideStartRoom(profileDir: string): void {
  const file = join(profileDir, 'room for a start');
  try {
    const held = fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0;
    const { bavail, bsize } = fs.statfsSync(profileDir);
    const free = bavail * bsize;
    if (free < START_BYTES) fs.truncateSync(file, Math.max(held - START_BYTES, 0));
    else if (held < HELD_BYTES && free > 2 * HELD_BYTES) {
      // Random, since some disks keep no room for what they can compress.
      fs.promises.writeFile(file, randomBytes(HELD_BYTES), { mode: 0o600 }).catch(() => {});
    }
  } catch {
    // Then the browser starts with the room that there is.
  }
}
