// Ends a child process together with all that it has started.
import type { ChildProcess } from 'node:child_process';
import { settledWithin } from './withDeadline';

/** From SIGTERM to SIGKILL. */
const KILL_GRACE_MS = 2000;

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

/** Asks it to end, and kills it where that is not enough. Completes when it has closed, or was killed. */
export async function stopWithHelpers(child: ChildProcess): Promise<void> {
  let isClosed = false;
  const closed = new Promise((resolve) => child.once('close', resolve)).then(() => (isClosed = true));
  endWithHelpers(child, 'SIGTERM');
  await settledWithin(KILL_GRACE_MS, closed);
  if (!isClosed) endWithHelpers(child, 'SIGKILL');
}
