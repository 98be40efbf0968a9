// The two search paths that child processes start from: the one this process was started with, and the one that the
// user's login shell reports. Both are taken once, before the process's own PATH is changed.
import { spawnSync, type SpawnSyncOptionsWithStringEncoding } from 'node:child_process';
import fs from 'node:fs';

const PROBE_TIMEOUT_MS = 5_000;
const FALLBACK_SHELL = '/bin/sh';

interface CaptureCache {
  /** Runs `read` the first time only, and remembers its answer even when it is nothing. */
  capture(read: () => string | undefined): string | undefined;
  get(): string | undefined;
  /** Without a value the next capture reads again. */
  set(value: string | undefined): void;
}

export function createCaptureCache(): CaptureCache {
  let captured = false;
  let stored: string | undefined;
  return {
    capture(read) {
      if (!captured) stored = read();
      captured = true;
      return stored;
    },
    get: () => stored,
    set(value) {
      stored = value;
      captured = value !== undefined;
    },
  };
}

export const nativePathCache = createCaptureCache();
export const loginPathCache = createCaptureCache();

export const captureNativePath = (): string | undefined => nativePathCache.capture(() => process.env.PATH);
export const getNativePath = (): string | undefined => nativePathCache.get();
export const getLoginPath = (): string | undefined => loginPathCache.get();

/** Blocks for up to five seconds. Windows has no login shells. */
export function captureLoginPath(): string | undefined {
  if (process.platform === 'win32') return undefined;
  return loginPathCache.capture(() => {
    // A profile may print what it likes; the answer is the last line.
    const lines = runShell(resolveShellPath(), ['-l', '-i', '-c', 'printenv PATH'])?.split('\n') ?? [];
    const last = lines.map((line) => line.trim()).findLast((line) => line !== '');
    return last?.includes('/') ? last : undefined;
  });
}

/** The user's shell, or /bin/sh when it cannot be run. */
export function resolveShellPath(): string {
  const shell = process.env.SHELL?.trim();
  try {
    if (!shell || !fs.statSync(shell).isFile()) return FALLBACK_SHELL;
    fs.accessSync(shell, fs.constants.X_OK);
    return shell;
  } catch {
    return FALLBACK_SHELL;
  }
}

/** What a shell prints within the time limit; nothing when it fails or takes longer. */
export function runShell(shell: string, args: string[], timeout = PROBE_TIMEOUT_MS): string | undefined {
  // The types leave `detached` out here, yet it works.
  const options: SpawnSyncOptionsWithStringEncoding & { detached: boolean } = {
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'ignore'],
    timeout,
    // Interactive shells ignore the polite signal.
    killSignal: 'SIGKILL',
    // A session of its own keeps an interactive shell from taking over the terminal that started the application.
    detached: true,
  };
  const result = spawnSync(shell, args, options);
  if (result.error && result.pid) killGroup(result.pid);
  return result.status === 0 ? result.stdout : undefined;
}

/** What a hanging profile started must not outlive the shell. */
function killGroup(pid: number): void {
  try {
    process.kill(-pid, 'SIGKILL');
  } catch {
    // All of them are gone.
  }
}
