// Ends child processes together with everything that they have started.
import { type ChildProcess, spawn } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { settledWithin } from './withDeadline';

/** How long a process may take to end before it receives SIGKILL. */
const KILL_GRACE_MS = 2000;
const POLL_MS = 50;

const isWindows = process.platform === 'win32';

/** Options for `spawn`: the child becomes the leader of a process group, and a signal can reach the whole group. */
export const OWN_GROUP = { detached: !isWindows };

/**
 * Sends the signal to the child and everything that it has started. If the child has no group of its own, only the
 * child receives it. Returns false if nothing did.
 */
export function signalProcessGroup(child: ChildProcess, signal: NodeJS.Signals | 0): boolean {
  try {
    if (!isWindows && child.pid !== undefined) return process.kill(-child.pid, signal);
  } catch {
    // The child has no group, or has already ended.
  }
  return child.kill(signal);
}

/**
 * Also reaches commands that run under `timeout`. It moves itself and its command to a new group, which stays in the
 * child's session. Returns false if nothing received the signal. The signal 0 only checks that.
 */
function signalSession(child: ChildProcess, signal: NodeJS.Signals | 0): boolean {
  let isReceived = signalProcessGroup(child, signal);
  if (process.platform !== 'linux') return isReceived;
  const signalled = new Set([child.pid]);
  for (const pid of readdirSync('/proc').map(Number)) {
    try {
      // The program's name is in parentheses, and may contain anything.
      const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ');
      const [group, session] = fields.slice(2).map(Number);
      if (session !== child.pid || signalled.has(group)) continue;
      signalled.add(group);
      isReceived = process.kill(-group!, signal);
    } catch {
      // This isn't a process, or it has ended.
    }
  }
  return isReceived;
}

/** Asks everything to end, and kills it if that takes too long. Resolves when the child has closed or was killed. */
export async function stopProcessGroup(child: ChildProcess): Promise<void> {
  let isClosed = false;
  const closed = new Promise((resolve) => child.once('close', resolve)).then(() => (isClosed = true));
  signalSession(child, 'SIGTERM');
  await settledWithin(KILL_GRACE_MS, closed);
  if (!isClosed) signalSession(child, 'SIGKILL');
}

/**
 * Ends what an exited child has left running, while the application exits. SIGHUP lets git remove its lock files. An
 * interactive shell would ignore SIGTERM, and begin its next command.
 */
export async function endLeftovers(child: ChildProcess): Promise<void> {
  // If the user quits a second time or kills the application, it doesn't wait.
  endWithApplication(child);
  signalSession(child, 'SIGHUP');
  for (let waited = 0; waited < KILL_GRACE_MS && signalSession(child, 0); waited += POLL_MS) await delay(POLL_MS);
  signalSession(child, 'SIGKILL');
}

/** The signal that each child receives when the application exits. */
const dependents = new Map<ChildProcess, NodeJS.Signals>();

/** Ensures that the child never outlives the application, even if the application crashes. */
export function endWithApplication(child: ChildProcess, signal: NodeJS.Signals = 'SIGKILL'): void {
  // The child could not be started.
  if (child.pid === undefined) return;
  dependents.set(child, signal);
  updateGuard();
  child.once('exit', () => {
    dependents.delete(child);
    updateGuard();
  });
}

export function endDependents(): void {
  for (const [child, signal] of dependents) signalProcessGroup(child, signal);
}
process.on('exit', () => {
  endDependents();
  guard?.kill();
});

/**
 * This shell script, the guard, ends the dependent processes even if the application is killed. It reads their latest
 * list from a pipe. When the application has ended, the pipe closes, and a moment later the guard ends the processes
 * that are still running.
 */
const GUARD_SCRIPT = `while read -r line; do list=$line; done
sleep ${KILL_GRACE_MS / 1000}
for entry in $list; do
  kill -s "\${entry%:*}" -- "-\${entry#*:}" || kill -s "\${entry%:*}" "\${entry#*:}"
done`;
/** The guard isn't started earlier, because that would slow down the application's own startup. */
const GUARD_START_MS = 1000;
let guard: ChildProcess | undefined;

/** The guard needs every change immediately, because the application may be killed at any moment. */
function updateGuard(): void {
  if (isWindows || (!guard && dependents.size === 0)) return;
  const delay = guard ? 0 : GUARD_START_MS - process.uptime() * 1000;
  if (delay > 0) return void setTimeout(updateGuard, delay).unref();
  guard ??= startGuard();
  const list = [...dependents].map(([{ pid }, signal]) => `${signal.replace('SIG', '')}:${pid}`);
  guard.stdin?.write(`${list.join(' ')}\n`);
}

function startGuard(): ChildProcess {
  // In its own process group, the guard doesn't receive Ctrl+C.
  const shell = spawn('/bin/sh', ['-c', GUARD_SCRIPT], { stdio: ['pipe', 'ignore', 'ignore'], ...OWN_GROUP });
  // If too many files are open, the guard can't start and has no streams. The next call retries.
  shell.on('error', () => (guard = undefined));
  shell.stdin?.on('error', () => {});
  shell.unref();
  return shell;
}
