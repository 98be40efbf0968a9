// The process groups in a terminal. A shell starts each program in its own group, which outlives the shell if it
// ignores the end of the terminal.
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';

/**
 * Returns the process group in the foreground. Undefined if there is none, and on Windows, where closing a terminal
 * ends all its programs.
 */
export function foregroundGroup(pid: number): number | undefined {
  if (process.platform === 'win32') return undefined;
  try {
    const group = Number(process.platform === 'linux' ? fromProc(pid) : fromPs(pid));
    // -1 or 0 means that there is no terminal.
    return group > 1 ? group : undefined;
  } catch {
    return undefined;
  }
}

/** Returns the eighth field. The second field is the program's name in parentheses, which may contain anything. */
const fromProc = (pid: number) => readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)?.split(' ')[5];

const fromPs = (pid: number) =>
  execFileSync('ps', ['-o', 'tpgid=', '-p', String(pid)], { encoding: 'utf8', stdio: 'pipe', timeout: 1_000 });

/** Sends SIGHUP to a shell's jobs, as the shell itself does if it has time to. */
export function hangUpJobs(shell: number): void {
  if (process.platform === 'win32') return;
  try {
    const jobs =
      process.platform === 'linux'
        ? readFileSync(`/proc/${shell}/task/${shell}/children`, 'utf8')
        : execFileSync('pgrep', ['-P', String(shell)], { encoding: 'utf8', stdio: 'pipe', timeout: 1_000 });
    for (const job of jobs.match(/\d+/g) ?? []) signalGroup(Number(job), 'SIGHUP');
  } catch {
    // The shell has no jobs, or has already ended.
  }
}

/** Returns false if the whole group has ended. Signal 0 only checks. */
export function signalGroup(group: number, signal: 'SIGHUP' | 'SIGKILL' | 0): boolean {
  try {
    return process.kill(-group, signal);
  } catch {
    return false;
  }
}
