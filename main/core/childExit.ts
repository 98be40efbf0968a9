// Waits for a child process, but not for the programs that it leaves in the background.
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import type { Socket } from 'node:net';
import { setImmediate } from 'node:timers/promises';

/**
 * Resolves when the child has exited and its output has been read, with its exit code, or null if a signal ended it.
 * Rejects if the child can't be started. The event "close" would also wait for every program that has inherited the
 * output.
 */
export async function childExit(child: ChildProcess): Promise<number | null> {
  const [exitCode] = (await once(child, 'exit')) as [number | null];
  const outputs = [child.stdout, child.stderr] as (Socket | null)[];
  const received = () => outputs.reduce((sum, output) => sum + (output?.bytesRead ?? 0), 0);
  // The last output may still be in the pipes. Node.js reads them between two calls of `setImmediate`. If it has received
  // nothing, they are empty.
  let before: number;
  await setImmediate();
  do {
    before = received();
    await setImmediate();
  } while (received() > before);
  // The pipes stay open, because a program that prints into a closed pipe is killed.
  for (const output of outputs) output?.removeAllListeners('data');
  return exitCode;
}
