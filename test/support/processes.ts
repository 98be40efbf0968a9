// What tests ask of the programs that the application has started.
import { readFileSync } from 'node:fs';

/** One that has ended may still wait for its parent to take note. */
export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'));
  } catch {
    return false;
  }
}
