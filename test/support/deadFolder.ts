// A folder like one on a network disk whose server is gone: whoever looks at it hangs.
import { execFileSync, spawn } from 'node:child_process';
import { closeSync, existsSync, mkdtempSync, openSync, rmdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import { endWithHelpers, OWN_GROUP } from '@/main/core/processGroup';

/** Needs Linux, and a root user who may mount. */
export const hasDeadFolders = process.getuid?.() === 0 && existsSync('/dev/fuse');

/** Nobody reads the requests that the system sends to the other end. It goes with the test. */
export function mountDeadFolder(): string {
  const folder = mkdtempSync(path.join(tmpdir(), 'tavrin-dead-'));
  const otherEnd = openSync('/dev/fuse', 'r+');
  const options = 'fd=3,rootmode=40000,user_id=0,group_id=0';
  execFileSync('mount', ['-i', '-t', 'fuse.dead', 'dead', folder, '-o', options], {
    stdio: ['ignore', 'ignore', 'inherit', otherEnd],
  });
  // A test process that hangs itself could report nothing. This ends its wait with an error.
  const rescue = spawn('sh', ['-c', 'sleep 60; umount -f "$0"', folder], { stdio: 'ignore', ...OWN_GROUP });
  onTestFinished(() => {
    endWithHelpers(rescue, 'SIGKILL');
    closeSync(otherEnd);
    execFileSync('umount', ['-l', folder]);
    rmdirSync(folder);
  });
  return folder;
}
