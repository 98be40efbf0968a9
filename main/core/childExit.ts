// Waits for a child process, but not for the programs that it leaves in the background.
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { setImmediate } from 'node:timers/promises';
import { settledWithin } from './withDeadline';

/** Long enough for programs that only pass on the child's output, such as `tee`. They end a little later. */
const CLOSE_GRACE_MS = 500;

/**
 * Resolves when the child has exited and its output has been read, with its exit code, or null if a signal ended it.
 * Rejects if the child can't be started. The event "close" would also wait for every program that has inherited the
 * output.
 */
export async function childExit(child: ChildProcess): Promise<number | null> {
  const closed = new Promise((resolve) => child.once('close', resolve));
  const [exitCode] = (await once(child, 'exit')) as [number | null];
  await settledWithin(CLOSE_GRACE_MS, closed);
  // If this process was busy, the last output may still be in the pipes. Node.js reads it before the next immediate.
  await setImmediate();
  // The pipes stay open, because a program that prints into a closed pipe is killed.
  for (const output of [child.stdout, child.stderr]) output?.removeAllListeners('data');
  return exitCode;
}
