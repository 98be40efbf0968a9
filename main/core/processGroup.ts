// Ends child processes, together with all that they have started.
import { type ChildProcess, spawn } from 'node:child_process';
import { settledWithin } from './withDeadline';

/** From SIGTERM to SIGKILL. */
const KILL_GRACE_MS = 2000;

const isWindows = process.platform === 'win32';

/** Give it to `spawn`: the child then leads a group, which a signal reaches as a whole. */
export const OWN_GROUP = { detached: !isWindows };

/** A child without a group of its own gets the signal alone. */
export function endWithHelpers(child: ChildProcess, signal: NodeJS.Signals): void {
  try {
    if (!isWindows && child.pid !== undefined) return void process.kill(-child.pid, signal);
  } catch {
    // It has no group, or has ended by itself.
  }
  child.kill(signal);
}

/** Asks it to end, and kills it where that is not enough. Completes when it has closed, or was killed. */
export async function stopWithHelpers(child: ChildProcess): Promise<void> {
  let isClosed = false;
  const closed = new Promise((resolve) => child.once('close', resolve)).then(() => (isClosed = true));
  endWithHelpers(child, 'SIGTERM');
  await settledWithin(KILL_GRACE_MS, closed);
  if (!isClosed) endWithHelpers(child, 'SIGKILL');
}

/** The signal that each gets at the end. */
const dependents = new Map<ChildProcess, NodeJS.Signals>();

/** The child never outlives the application, however that ends. */
export function endWithApplication(child: ChildProcess, signal: NodeJS.Signals = 'SIGKILL'): void {
  // It could not be started.
  if (child.pid === undefined) return;
  dependents.set(child, signal);
  tellGuard();
  child.once('exit', () => {
    dependents.delete(child);
    tellGuard();
  });
}

export function endDependents(): void {
  for (const [child, signal] of dependents) endWithHelpers(child, signal);
}
process.on('exit', () => {
  endDependents();
  guard?.kill();
});

/**
 * Knows the dependents by their latest list. When this process was killed, its pipe closes; what has not ended by itself
 * a moment later gets its signal from the guard.
 */
const GUARD_SCRIPT = `while read -r line; do list=$line; done
sleep ${KILL_GRACE_MS / 1000}
for entry in $list; do
  kill -s "\${entry%:*}" -- "-\${entry#*:}" || kill -s "\${entry%:*}" "\${entry#*:}"
done`;
/** The guard is not started before, because that would slow down the application's own start. */
const GUARD_START_MS = 1000;
let guard: ChildProcess | undefined;

/** Immediately, because the application may be killed at any moment. */
function tellGuard(): void {
  if (isWindows || (!guard && dependents.size === 0)) return;
  const delay = guard ? 0 : GUARD_START_MS - process.uptime() * 1000;
  if (delay > 0) return void setTimeout(tellGuard, delay).unref();
  guard ??= startGuard();
  const list = [...dependents].map(([{ pid }, signal]) => `${signal.replace('SIG', '')}:${pid}`);
  guard.stdin?.write(`${list.join(' ')}\n`);
}

function startGuard(): ChildProcess {
  // In a group of its own Ctrl+C does not reach it.
  const shell = spawn('/bin/sh', ['-c', GUARD_SCRIPT], { stdio: ['pipe', 'ignore', 'ignore'], ...OWN_GROUP });
  // Where too many files are open it cannot start, and has no stream. The next call tries again.
  shell.on('error', () => (guard = undefined));
  shell.stdin?.on('error', () => {});
  shell.unref();
  return shell;
}
