// Starts and stops the agent process. Builds its command line and environment, retries a failed start, and kills a
// process that doesn't exit when asked to.
import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process';
import { setTimeout as delay } from 'node:timers/promises';
import { backoffLadder } from '@/main/core/backoffLadder';
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { endLeftovers, endWithApplication, OWN_GROUP } from '@/main/core/processGroup';
import { isAppQuitting } from '@/main/core/quitting';
import type { CliStatus } from '../types';
import { HARNESS_NO_UPDATE_CHECK_ENV } from './harnessLaunch';

const log = createLogger('acp');

export const SPAWN_MAX_ATTEMPTS = 3;
export const STARTUP_TIMEOUT_MS = 30_000;
export const SPAWN_BACKOFF_BASE_MS = 500;
export const SPAWN_BACKOFF_MAX_MS = 2_000;
/** The time between SIGTERM and SIGKILL. */
export const SHUTDOWN_GRACE_MS = 5_000;
/** How long to wait after SIGKILL before reporting that the process didn't exit. */
export const FORCE_KILL_TIMEOUT_MS = 3_000;
const STARTUP_EXIT_WAIT_MS = 200;

export type HarnessProcess = ChildProcessWithoutNullStreams;

// ---- Environment and command line

const isPathName = (name: string): boolean => name.toUpperCase() === 'PATH';

/** Returns the variables that the agent gets in addition to the application's own, always with exactly one PATH. */
export function buildHarnessEnv(
  configEnv: Record<string, string> | undefined,
  nodeBinDir: string,
  platform: NodeJS.Platform = process.platform,
): Record<string, string> {
  const windows = platform === 'win32';
  const entries = Object.entries(configEnv ?? {});
  const configuredPath = entries.find(([name]) => isPathName(name))?.[1];
  const ownPath = process.env.PATH || (windows ? '' : '/usr/bin:/bin');
  return {
    ...Object.fromEntries(entries.filter(([name]) => !isPathName(name))),
    [windows ? 'Path' : 'PATH']: configuredPath ?? [ownPath, nodeBinDir].filter(Boolean).join(windows ? ';' : ':'),
    ...HARNESS_NO_UPDATE_CHECK_ENV,
  };
}

export interface SpawnTargetOptions {
  isExperimental?: boolean;
  additionalSkillsPaths?: string[];
}

export interface SpawnTarget {
  command: string;
  args: string[];
  env: Record<string, string>;
  /** The last argument is a complete command line for cmd.exe, which must be passed on unchanged. */
  verbatim?: boolean;
}

export function buildSpawnTarget(
  command: string,
  { isExperimental = false, additionalSkillsPaths = [] }: SpawnTargetOptions = {},
  platform: NodeJS.Platform = process.platform,
): SpawnTarget {
  const flags = isExperimental ? ['--enable-experimental-features'] : [];
  if (platform !== 'win32' || !/\.(bat|cmd)$/i.test(command)) {
    const skills = additionalSkillsPaths.flatMap((dir) => ['--additional-skill-paths', dir]);
    return { command, args: ['--mode', 'acp', ...flags, ...skills], env: {} };
  }
  if (additionalSkillsPaths.length === 0) {
    const line = [`"${command}" --mode acp`, ...flags].join(' ');
    return { command: 'cmd.exe', args: ['/d', '/s', '/c', line], env: {}, verbatim: true };
  }
  // Pass the paths in variables: as part of the command line, their characters could change the command.
  const skills = additionalSkillsPaths.map((_, i) => `--additional-skill-paths "%VEXEL_ACP_SKILL_ROOT_${i}%"`);
  const line = ['"%VEXEL_ACP_CMD_SHIM%" --mode acp', ...flags, ...skills].join(' ');
  return {
    command: 'cmd.exe',
    args: ['/d', '/s', '/v:off', '/c', `"${line}"`],
    env: {
      VEXEL_ACP_CMD_SHIM: command,
      ...Object.fromEntries(additionalSkillsPaths.map((dir, i) => [`VEXEL_ACP_SKILL_ROOT_${i}`, dir])),
    },
    verbatim: true,
  };
}

// ---- Starting

export interface SpawnOptions {
  /** The agent's executable. */
  command: string;
  cwd: string;
  env: Record<string, string>;
  onStatus(status: CliStatus): void;
  targetOptions?: SpawnTargetOptions;
  /** Cancels the start. A process that is already running is killed. */
  signal?: AbortSignal;
}

export async function spawnProcess(options: SpawnOptions): Promise<HarnessProcess> {
  const { command, cwd, env, onStatus, targetOptions, signal } = options;
  onStatus({ type: 'cliStatus', state: 'starting', attempt: 1 });
  const pauses = backoffLadder(SPAWN_BACKOFF_BASE_MS, SPAWN_BACKOFF_MAX_MS);
  for (let attempt = 1; ; attempt += 1) {
    try {
      const target = buildSpawnTarget(command, targetOptions);
      const child = await attemptSpawn(target, cwd, { ...inheritedEnv(env), ...env, ...target.env }, signal);
      onStatus({ type: 'cliStatus', state: 'ready' });
      return child;
    } catch (error) {
      if (signal?.aborted) throw error;
      const message = errorMessage(error) || 'CLI failed to start';
      log.error(`spawn attempt ${attempt}/${SPAWN_MAX_ATTEMPTS} failed`, error);
      if (attempt === SPAWN_MAX_ATTEMPTS) {
        onStatus({ type: 'cliStatus', state: 'failed', message });
        throw error;
      }
      onStatus({ type: 'cliStatus', state: 'retrying', attempt: attempt + 1, message });
      await delay(pauses.next() * (1 + Math.random() / 2), undefined, { signal });
    }
  }
}

/** On Windows "Path" and "PATH" are the same variable, so the inherited one is removed if the overlay sets its own. */
function inheritedEnv(overlay: Record<string, string>): NodeJS.ProcessEnv {
  if (process.platform !== 'win32' || !Object.keys(overlay).some(isPathName)) return process.env;
  return Object.fromEntries(Object.entries(process.env).filter(([name]) => !isPathName(name)));
}

/** The start has succeeded if the process is still running in the event loop's next turn. */
async function attemptSpawn(
  target: SpawnTarget,
  cwd: string,
  env: NodeJS.ProcessEnv,
  signal?: AbortSignal,
): Promise<HarnessProcess> {
  signal?.throwIfAborted();
  let child: HarnessProcess;
  try {
    child = spawn(target.command, target.args, {
      cwd,
      env,
      stdio: ['pipe', 'pipe', 'pipe'],
      windowsHide: true,
      windowsVerbatimArguments: target.verbatim,
      ...OWN_GROUP,
    });
  } catch (error) {
    throw failedToStart(error);
  }
  endWithApplication(child);
  let guard: NodeJS.Timeout | undefined;
  try {
    await new Promise<void>((resolve, reject) => {
      // Keep this listener for the life of the process: an error event without a listener would end the application.
      child.on('error', (error) => reject(failedToStart(error)));
      child.once('exit', (code, exitSignal) => {
        reject(new Error(`Process exited before startup (code=${code}, signal=${exitSignal})`));
      });
      guard = setTimeout(() => {
        child.kill('SIGKILL');
        reject(new Error('Process did not start within 30s'));
      }, STARTUP_TIMEOUT_MS);
      setImmediate(() => {
        if (child.pid !== undefined && !hasExited(child)) resolve();
      });
    });
  } finally {
    clearTimeout(guard);
  }
  if (signal?.aborted) child.kill('SIGKILL');
  signal?.throwIfAborted();
  return child;
}

const failedToStart = (error: unknown): Error => new Error(`Failed to start: ${errorMessage(error)}`, { cause: error });

// ---- Diagnostics of a start

export interface StartupDiagnostics {
  exitCode: number | null;
  signal: NodeJS.Signals | null;
}

/** Returns how the process ended. Both values are null if it is still running or never existed. */
export const getStartupDiagnostics = (child: HarnessProcess | undefined): StartupDiagnostics => ({
  exitCode: child?.exitCode ?? null,
  signal: child?.signalCode ?? null,
});

/** Waits a short time for the process to close. Never rejects. */
export function waitForStartupExit(child: HarnessProcess, timeoutMs = STARTUP_EXIT_WAIT_MS): Promise<void> {
  if (hasExited(child) && child.stdout.closed && child.stderr.closed) return Promise.resolve();
  return new Promise((resolve) => {
    const done = (): void => {
      clearTimeout(timer);
      child.off('close', done);
      resolve();
    };
    const timer = setTimeout(done, timeoutMs);
    child.once('close', done);
  });
}

// ---- Stopping

export const hasExited = (child: HarnessProcess): boolean => child.exitCode !== null || child.signalCode !== null;

/** Sends SIGTERM, then SIGKILL. Resolves to false if the process survives both. */
export async function stopProcess(child: HarnessProcess): Promise<boolean> {
  const gone = hasExited(child) || (await terminate(child));
  if (isAppQuitting()) await endLeftovers(child);
  // Close the pipes, because a child process that is still running may keep them open. Pending requests
  // would then never fail.
  void waitForStartupExit(child).then(() => {
    for (const stream of [child.stdin, child.stdout, child.stderr]) stream.destroy();
  });
  return gone;
}

function terminate(child: HarnessProcess): Promise<boolean> {
  return new Promise((resolve) => {
    const finish = (gone: boolean): void => {
      clearTimeout(killTimer);
      clearTimeout(giveUpTimer);
      resolve(gone);
    };
    const send = (signal: NodeJS.Signals): void => {
      if (!child.kill(signal)) finish(true);
    };
    const killTimer = setTimeout(() => {
      log.info('graceful shutdown timed out, sending SIGKILL');
      send('SIGKILL');
    }, SHUTDOWN_GRACE_MS);
    const giveUpTimer = setTimeout(() => {
      log.error('process did not exit after SIGKILL — reporting failure');
      finish(false);
    }, SHUTDOWN_GRACE_MS + FORCE_KILL_TIMEOUT_MS);
    child.once('exit', () => finish(true));
    child.once('error', () => finish(true));
    send('SIGTERM');
  });
}
