// What runs in front in a terminal. A shell gives each program a process group of its own, which outlives the shell when
// it ignores the end of its terminal.
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';

/** Undefined where there is none, and on Windows, where a terminal takes all of its programs along. */
export function foregroundGroup(pid: number): number | undefined {
  if (process.platform === 'win32') return undefined;
  try {
    const group = Number(process.platform === 'linux' ? fromProc(pid) : fromPs(pid));
    // No terminal is told as -1 or 0.
    return group > 1 ? group : undefined;
  } catch {
    return undefined;
  }
}

/** The eighth field. The second one, the program's name in brackets, may hold anything. */
const fromProc = (pid: number) => readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)?.split(' ')[5];

const fromPs = (pid: number) =>
  execFileSync('ps', ['-o', 'tpgid=', '-p', String(pid)], { encoding: 'utf8', stdio: 'pipe', timeout: 1_000 });

/** Tells the jobs of a shell that their terminal has ended, as the shell itself does when it gets the time. */
export function hangUpJobs(shell: number): void {
  if (process.platform === 'win32') return;
  try {
    const jobs =
      process.platform === 'linux'
        ? readFileSync(`/proc/${shell}/task/${shell}/children`, 'utf8')
        : execFileSync('pgrep', ['-P', String(shell)], { encoding: 'utf8', stdio: 'pipe', timeout: 1_000 });
    for (const job of jobs.match(/\d+/g) ?? []) signalGroup(Number(job), 'SIGHUP');
  } catch {
    // It has none, or has ended by itself.
  }
}

/** False when all of it has ended. Signal 0 only asks. */
export function signalGroup(group: number, signal: 'SIGHUP' | 'SIGKILL' | 0): boolean {
  try {
    return process.kill(-group, signal);
  } catch {
    return false;
  }
}
