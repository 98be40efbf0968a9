// The two search paths for child processes: the one that this process was started with, and the one that the user's
// login shell reports. Both are read once, before this process changes its own PATH.
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { desktopPaths } from './paths';
import { makePrivateDir } from './privateFiles';
import { endWithApplication, signalProcessGroup, OWN_GROUP } from './processGroup';
import { withDeadline } from './withDeadline';

const PROBE_TIMEOUT_MS = 5_000;
const FALLBACK_SHELL = '/bin/sh';
/** `/bin/sh` runs this, because each shell has its own syntax for variables. */
const STORE_PATH = `/bin/sh -c 'printf %s "$PATH" > "$VEXEL_PATH_FILE"'`;

/** A search path that is read on the first request and then cached, even if there is none. */
function createCapture(read: () => string | undefined | Promise<string | undefined>) {
  let running: Promise<string | undefined> | undefined;
  let stored: string | undefined;
  return {
    capture: (): Promise<string | undefined> => (running ??= Promise.resolve(read()).then((value) => (stored = value))),
    get: () => stored,
    reset() {
      running = stored = undefined;
    },
  };
}

const nativePath = createCapture(() => process.env.PATH);

/** Windows has no login shells. */
const loginPath = createCapture(() =>
  process.platform === 'win32' ? undefined : readShellPath(resolveShellPath(), ['-i']),
);

export const { capture: captureNativePath, get: getNativePath } = nativePath;
export const { capture: captureLoginPath, get: getLoginPath } = loginPath;

/** Clears both values, for tests. */
export function resetPathCaptures(): void {
  nativePath.reset();
  loginPath.reset();
}

/** Returns the user's shell, or /bin/sh if that can't be run. */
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

/** Returns the PATH of a login shell, or undefined if the shell fails or takes too long. */
export async function readShellPath(
  shell: string,
  options: readonly string[] = [],
  timeout = PROBE_TIMEOUT_MS,
): Promise<string | undefined> {
  // The shell writes to a file. A program that its profile starts in the background would keep a pipe open, and would be
  // killed when it prints something after the pipe was closed. The system's folder for temporary files may be full.
  const file = path.join(desktopPaths.dataDir(), `login-path-${randomUUID()}`);
  await makePrivateDir(path.dirname(file)).catch(() => {});
  // C shells refuse `-l` together with other options, but a hyphen before their name has the same effect.
  const isCShell = /\bt?csh$/.test(shell);
  const child = spawn(shell, [...(isCShell ? [] : ['-l']), ...options, '-c', STORE_PATH], {
    argv0: isCShell ? '-csh' : shell,
    env: { ...process.env, VEXEL_PATH_FILE: file },
    stdio: 'ignore',
    // In its own session, an interactive shell can't take over the terminal that started the application.
    ...OWN_GROUP,
  });
  endWithApplication(child);
  const ended = new Promise((resolve) => child.once('exit', resolve).once('error', resolve));
  // Interactive shells ignore SIGTERM, and whatever a hanging profile has started must not outlive the shell.
  await withDeadline(timeout, ended, 'too late').catch(() => signalProcessGroup(child, 'SIGKILL'));
  const reported = await readFile(file, 'utf8').catch(() => '');
  await rm(file, { force: true });
  return reported.trim() || undefined;
}
