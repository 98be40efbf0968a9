// What runs in front in a terminal. A shell gives each program a process group of its own, which outlives the shell when
// it ignores the end of its terminal.
import { execFileSync } from 'node:child_process';

/** Undefined where there is none, and on Windows, where a terminal takes all of its programs along. */
export function foregroundGroup(pid: number): number | undefined {
  if (process.platform === 'win32') return undefined;
  try {
    const group = Number(execFileSync('ps', ['-o', 'tpgid=', '-p', String(pid)], { stdio: 'pipe', timeout: 1_000 }));
    // No terminal is told as -1 or 0.
    return group > 1 ? group : undefined;
  } catch {
    return undefined;
  }
}

/** False when all of it has ended. Signal 0 only asks. */
export function signalGroup(group: number, signal: 'SIGKILL' | 0): boolean {
  try {
    return process.kill(-group, signal);
  } catch {
    return false;
  }
}
