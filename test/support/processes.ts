// Checks the processes that the application has started.
import { readFileSync } from 'node:fs';

/** A process that has exited may still exist as a zombie until its parent notices. */
export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'));
  } catch {
    return false;
  }
}
