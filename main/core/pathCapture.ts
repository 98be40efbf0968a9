// The two search paths for child processes: the one that this process was started with, and the one that the user's
// login shell reports. Both are read once, before this process changes its own PATH.
import { spawn } from 'node:child_process';
import fs from 'node:fs';
import { endWithApplication, signalProcessGroup, OWN_GROUP } from './processGroup';

const PROBE_TIMEOUT_MS = 5_000;
/** How long after its exit the last output of a shell may arrive. */
const LAST_OUTPUT_MS = 100;
const FALLBACK_SHELL = '/bin/sh';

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

/** Separates the PATH from what a profile prints, even without a line break or after replacing the shell. */
const MARKER = 'vexel-path:';
/** A single command of the login shell, because some profiles print a window title before each command. */
const PRINT_PATH = `/bin/sh -c 'echo ${MARKER}; printenv PATH'`;

/** Windows has no login shells. */
const loginPath = createCapture(async () => {
  if (process.platform === 'win32') return undefined;
  const shell = resolveShellPath();
  // These shells refuse `-l` together with other options. Their settings are usually in a file that `-i` reads too.
  const options = /\bt?csh$/.test(shell) ? ['-i'] : ['-l', '-i'];
  const output = await runShell(shell, [...options, '-c', PRINT_PATH]);
  return output?.split(`${MARKER}\n`)[1]?.split('\n')[0]?.trim() || undefined;
});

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

/** Returns what a shell prints within the time limit, or undefined if it fails or takes longer. */
export function runShell(shell: string, args: string[], timeout = PROBE_TIMEOUT_MS): Promise<string | undefined> {
  return new Promise((resolve) => {
    // In its own session, an interactive shell can't take over the terminal that started the application.
    const child = spawn(shell, args, { stdio: ['ignore', 'pipe', 'ignore'], ...OWN_GROUP });
    endWithApplication(child);
    let output = '';
    const finish = (answer?: string) => {
      clearTimeout(timer);
      child.stdout.destroy();
      resolve(answer);
    };
    const end = (code: number | null) => finish(code === 0 ? output : undefined);
    const timer = setTimeout(() => {
      // Interactive shells ignore SIGTERM, and whatever a hanging profile has started must not outlive the shell.
      signalProcessGroup(child, 'SIGKILL');
      finish();
    }, timeout);
    child.stdout.setEncoding('utf8').on('data', (text: string) => (output += text));
    child.on('error', () => finish());
    child.on('close', end);
    // A program that the profile has started in the background may keep the output open, so don't wait for it.
    child.on('exit', (code) => setTimeout(end, LAST_OUTPUT_MS, code));
  });
}
