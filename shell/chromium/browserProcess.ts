// A running Chromium: for the window, the embedded views, or a view's developer tools. When the main process ends, even
// if it is killed, the debugging pipe closes, and Chromium exits.
import { execFile, spawn, type ChildProcess } from 'node:child_process';
import { readlinkSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify, stripVTControlCharacters } from 'node:util';
import { Connection } from './connection';
import { providePreferences } from './preferences';
import { provideReservedSpace } from './reservedSpace';

const run = promisify(execFile);

/** How long a browser may take to exit before it is killed. */
const GRACE_MS = 2000;

/** How many lines of the browser's error output to keep. The last one alone rarely contains the cause. */
const KEPT_LINES = 3;
/** Longer lines are cut off, because a dialog can't show them. */
const MAX_LINE_LENGTH = 500;
/**
 * Lines that never contain the cause: Chromium works without the D-Bus services and graphics cards that it misses. When
 * it ends, its child processes lose their connection, and its crash reporter may miss some files.
 */
const NOISE = /\bdbus\b|\bbus\.cc\b|Broken pipe|drmGetDevices|crashpad/i;
/** On managed computers, a policy can forbid the debugging pipe. Chromium then runs, but never answers. */
const REFUSAL = /remote debugging is disallowed/i;
/** Chromium starts each line with its process, the time and the position in its code. */
const LINE_PREFIX = /^\[[^\]]*\] /;

/** Removes colours and other control characters, because dialogs can't show them. */
const readable = (line: string): string =>
  stripVTControlCharacters(line)
    .replace(/\p{Cc}/gu, ' ')
    .replace(LINE_PREFIX, '')
    .trim()
    .slice(0, MAX_LINE_LENGTH);

export interface BrowserOptions {
  program: string;
  profileDir: string;
  /** In addition to the arguments that all of the application's browsers receive. */
  args: string[];
}

/** Replaces the addresses of services that can't be turned off. Chromium refuses to connect to this port. */
const NOWHERE = 'http://127.0.0.1:9';

const SHARED_ARGUMENTS = [
  '--remote-debugging-pipe',
  // Otherwise, each window would start with a warning that `--gaia-url` isn't supported.
  '--test-type',
  // As root, Chromium can't use its sandbox.
  ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  // Disable the browser's own prompts and network traffic.
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  `--gaia-url=${NOWHERE}`,
  `--component-updater=url-source=${NOWHERE}`,
  // The browser stores no passwords, so it doesn't need to ask the user to unlock a keyring.
  '--password-store=basic',
  '--use-mock-keychain',
];

export class BrowserProcess {
  readonly connection: Connection;
  /** Resolves when the process has ended, with the last lines of its error output. */
  readonly ended: Promise<string>;
  private complaints: string[] = [];

  /**
   * Starts the process before returning, so that the browser starts up while the caller continues. Only if an earlier
   * browser is still running in this profile, waits for its end first.
   */
  static async start(options: BrowserOptions): Promise<BrowserProcess> {
    const leftover = leftoverPid(options.profileDir);
    if (leftover !== undefined) await endLeftover(leftover, options.profileDir);
    // Remove Chromium's lock. If this machine has been renamed since the lock was created, Chromium would ask whether
    // another computer is using the profile. The lock can't be in use, because only one instance of the application can
    // start browsers here.
    rmSync(profileLock(options.profileDir), { force: true });
    providePreferences(options.profileDir);
    provideReservedSpace(options.profileDir);
    return new BrowserProcess(options);
  }

  private readonly child: ChildProcess;

  private constructor(options: BrowserOptions) {
    this.child = spawn(
      options.program,
      [`--user-data-dir=${options.profileDir}`, ...SHARED_ARGUMENTS, ...options.args],
      {
        stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
        // A separate process group, so that Ctrl+C in the terminal reaches only the main process, and a frozen browser
        // can be killed together with its child processes.
        detached: process.platform !== 'win32',
      },
    );
    const [, , errors, output, input] = this.child.stdio as [null, null, Readable, Writable, Readable];
    createInterface(errors).on('line', (line) => {
      const complaint = readable(line);
      if (complaint && !NOISE.test(line)) this.complaints = [...this.complaints, complaint].slice(-KEPT_LINES);
      if (REFUSAL.test(line)) void this.kill();
    });
    this.connection = new Connection(output, input);
    endWithApplication(this.child);
    this.ended = new Promise((resolve) => {
      this.child.once('error', (error) => resolve(error.message));
      const report = () => resolve(this.complaints.join('\n'));
      // The last output is still in the pipe, and Node.js reads it between these two callbacks.
      this.child.once('exit', () => setImmediate(() => setImmediate(report)));
    });
  }

  get pid(): number | undefined {
    return this.child.pid;
  }

  /** Asks the browser to exit, so that it saves the page's storage, and kills it if it doesn't. */
  async end(): Promise<void> {
    this.connection.browser.tell('Browser.close');
    const timeout = new AbortController();
    const late = delay(GRACE_MS, 'late', { signal: timeout.signal }).catch(() => '');
    if ((await Promise.race([this.ended.then(() => ''), late])) === 'late') await this.kill();
    timeout.abort();
  }

  async kill(): Promise<void> {
    if (this.pid !== undefined) await killGroup(this.pid);
    await this.ended;
  }
}

/**
 * Kills the child's process group shortly after the main process has ended. A separate shell process does this, so that
 * it works even if the main process was killed. Browsers usually exit by themselves when their pipe is closed, but not
 * if a page keeps them busy.
 */
export function endWithApplication(child: ChildProcess): void {
  if (process.platform === 'win32' || child.pid === undefined) return;
  const script = `read line; sleep ${GRACE_MS / 1000}; kill -9 -${child.pid}`;
  const waiting = spawn('/bin/sh', ['-c', script], { stdio: ['pipe', 'ignore', 'ignore'], detached: true });
  waiting.on('error', () => {});
  waiting.unref();
  child.once('exit', () => waiting.kill());
}

/**
 * Ends a browser that is still running in this profile because its main process was killed. Otherwise, a new browser
 * would open its window in the old one and exit. The old one usually exits by itself soon, unless it is frozen.
 */
async function endLeftover(pid: number, profileDir: string): Promise<void> {
  // The browser may have ended, and another process may have received its id.
  const { stdout } = await run('ps', ['-o', 'args=', '-p', String(pid)]).catch(() => ({ stdout: '' }));
  if (!stdout.includes(profileDir)) return;
  for (const until = Date.now() + GRACE_MS; isRunning(pid) && Date.now() < until;) await delay(50);
  await killGroup(pid);
}

/** Chromium's own lock (not used on Windows): a link that contains the names of the machine and the process. */
const profileLock = (profileDir: string): string => join(profileDir, 'SingletonLock');

function leftoverPid(profileDir: string): number | undefined {
  try {
    return Number(/-(\d+)$/.exec(readlinkSync(profileLock(profileDir)))?.[1]) || undefined;
  } catch {
    return undefined;
  }
}

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}

async function killGroup(pid: number): Promise<void> {
  if (process.platform === 'win32') {
    await run('taskkill', ['/PID', String(pid), '/T', '/F']).catch(() => {});
    return;
  }
  try {
    process.kill(-pid, 'SIGKILL');
  } catch {
    // The process group no longer exists.
  }
}
