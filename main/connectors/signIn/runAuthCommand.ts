// Runs a connector's command: a sign-in, the check for a stored sign-in, or a sign-out.
import { type ChildProcess, spawn } from 'node:child_process';
import { childExit } from '@/main/core/childExit';
import { endWithApplication } from '@/main/core/processGroup';
import type { AuthCommand } from '../catalog/authCommands';

const DEFAULT_AUTH_COMMAND_TIMEOUT_MS = 5 * 60_000;
/** Time between SIGTERM and SIGKILL. */
const KILL_GRACE_MS = 2000;
const TAIL_LENGTH = 2000;
/** The exit code of a command if the user took too long. */
const TIMEOUT_EXIT_CODE = 2;

interface AuthCommandOptions {
  timeoutMs?: number;
  /**
   * Cancels the command when it is aborted. Without a signal, the command continues even after the application has
   * exited, as a sign-out should.
   */
  signal?: AbortSignal;
}

export interface AuthCommandResult {
  /** "authenticated" means success, even for a sign-out. */
  outcome: 'authenticated' | 'timeout' | 'failed' | 'cancelled';
  /** The end of the error output, unless the command succeeded. */
  stderrTail?: string;
  stdoutTail?: string;
}

/**
 * Never rejects. Resolves only when the command has exited, even if it was cancelled, because it may store a sign-in
 * until then. A sign-out waits for this, so that it removes that sign-in too.
 */
export async function runAuthCommand(
  command: AuthCommand,
  { timeoutMs = DEFAULT_AUTH_COMMAND_TIMEOUT_MS, signal }: AuthCommandOptions = {},
): Promise<AuthCommandResult> {
  if (signal?.aborted) return { outcome: 'cancelled' };
  const tails = { stderr: '', stdout: '' };
  let timer: NodeJS.Timeout | undefined;
  let cancel = (): void => {};
  const end = new Promise<AuthCommandResult['outcome']>((resolve) => {
    const child = spawn(command.command, command.args, {
      env: { ...process.env, ...command.env },
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
    });
    if (signal) endWithApplication(child);
    let stopReason: 'timeout' | 'cancelled' | undefined;
    const stopBecause = (reason: 'timeout' | 'cancelled') => {
      stopReason ??= reason;
      stop(child);
    };
    cancel = () => stopBecause('cancelled');
    signal?.addEventListener('abort', cancel, { once: true });
    timer = setTimeout(() => stopBecause('timeout'), timeoutMs).unref();
    // The command may have started a browser, which keeps running.
    childExit(child).then(
      (code) => resolve(stopReason ?? outcomeOf(code)),
      () => resolve('failed'),
    );
    for (const name of ['stderr', 'stdout'] as const) {
      child[name].setEncoding('utf8').on('data', (text: string) => {
        tails[name] = (tails[name] + text).slice(-TAIL_LENGTH);
      });
    }
  });
  const outcome = await end.catch(() => 'failed' as const);
  clearTimeout(timer);
  signal?.removeEventListener('abort', cancel);
  return {
    outcome,
    ...(tails.stderr && outcome !== 'authenticated' && { stderrTail: tails.stderr }),
    ...(tails.stdout && { stdoutTail: tails.stdout }),
  };
}

function outcomeOf(code: number | null): AuthCommandResult['outcome'] {
  if (code === 0) return 'authenticated';
  return code === TIMEOUT_EXIT_CODE ? 'timeout' : 'failed';
}

function stop(child: ChildProcess): void {
  if (!child.kill('SIGTERM')) return;
  const timer = setTimeout(() => child.kill('SIGKILL'), KILL_GRACE_MS).unref();
  child.once('exit', () => clearTimeout(timer));
}
