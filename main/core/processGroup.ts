// Ends a child process together with all that it has started.
import type { ChildProcess } from 'node:child_process';

const isWindows = process.platform === 'win32';

/** Give it to `spawn`: the child then leads a group, which a signal reaches as a whole. */
export const OWN_GROUP = { detached: !isWindows };

export function endWithHelpers(child: ChildProcess, signal: NodeJS.Signals): void {
  try {
    if (isWindows || child.pid === undefined) child.kill(signal);
    else process.kill(-child.pid, signal);
  } catch {
    // It has ended by itself.
  }
}
