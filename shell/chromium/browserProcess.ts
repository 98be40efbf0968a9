// One running Chromium: that of the window, of the embedded views, or of a view's developer tools. It ends with the main
// process, whatever that process dies of: its debugging pipe closes then.
import { execFile, spawn, type ChildProcess } from 'node:child_process';
import { mkdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { Connection } from './connection';
import { provideStartRoom } from './startRoom';

const run = promisify(execFile);

/** How long a browser that was asked to end may take before it is killed. */
const GRACE_MS = 2000;

export interface BrowserOptions {
  program: string;
  profileDir: string;
  /** Beside those that every browser of the application gets. */
  args: string[];
}

const SHARED_ARGUMENTS = [
  '--remote-debugging-pipe',
  // As root Chromium cannot protect itself with its sandbox, and --test-type hides the bar that says so.
  ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  // Nothing of the browser's own: no questions, no traffic.
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  // It keeps no passwords, so it need not ask the user to unlock a keyring.
  '--password-store=basic',
  '--use-mock-keychain',
];

export class BrowserProcess {
  readonly connection: Connection;
  /** Settles when the process is gone, with the last thing it complained about. */
  readonly ended: Promise<string>;
  private complaint = '';

  /** Without a leftover the process is started before this returns, so that it comes up while the caller goes on. */
  static async start(options: BrowserOptions): Promise<BrowserProcess> {
    const leftover = leftoverPid(options.profileDir);
    if (leftover !== undefined) await endLeftover(leftover, options.profileDir);
    // A lock that names this machine by an earlier host name would make Chromium ask whether another computer uses the
    // profile. Only the one running instance of the application starts browsers here, so nobody holds it any more.
    rmSync(profileLock(options.profileDir), { force: true });
    prepareProfile(options.profileDir);
    provideStartRoom(options.profileDir);
    return new BrowserProcess(options);
  }

  private readonly child: ChildProcess;

  private constructor(options: BrowserOptions) {
    this.child = spawn(
      options.program,
      [`--user-data-dir=${options.profileDir}`, ...SHARED_ARGUMENTS, ...options.args],
      {
        stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
        // A process group of its own: Ctrl+C in the terminal is for the main process, and a frozen browser can be
        // killed with all its children.
        detached: process.platform !== 'win32',
      },
    );
    const [, , errors, output, input] = this.child.stdio as [null, null, Readable, Writable, Readable];
    errors.setEncoding('utf8').on('data', (text: string) => {
      this.complaint = text.trim().split('\n').at(-1) || this.complaint;
    });
    this.connection = new Connection(output, input);
    endWithApplication(this.child);
    this.ended = new Promise((resolve) => {
      this.child.once('error', (error) => resolve(error.message));
      this.child.once('exit', () => resolve(this.complaint));
    });
  }

  get pid(): number | undefined {
    return this.child.pid;
  }

  /** Asks it to end, so that it writes what the page has stored, and kills it when it doesn't. */
  async end(): Promise<void> {
    this.connection.browser.tell('Browser.close');
    const timeout = new AbortController();
    const late = delay(GRACE_MS, 'late', { signal: timeout.signal }).catch(() => '');
    if ((await Promise.race([this.ended.then(() => ''), late])) === 'late') {
      if (this.pid !== undefined) await killGroup(this.pid);
      await this.ended;
    }
    timeout.abort();
  }
}

/**
 * Kills the child's process group shortly after the main process has ended, even if that was killed: a shell waits for
 * it. Browsers usually end by themselves when their pipe closes, but one that a page floods with work never notices.
 */
export function endWithApplication(child: ChildProcess): void {
  if (process.platform === 'win32' || child.pid === undefined) return;
  const script = `read line; sleep ${GRACE_MS / 1000}; kill -9 -${child.pid}`;
  const waiting = spawn('/bin/sh', ['-c', script], { stdio: ['pipe', 'ignore', 'ignore'], detached: true });
  waiting.on('error', () => {});
  waiting.unref();
  child.once('exit', () => waiting.kill());
}

/** Settings for which Chromium has no switch: it offers to save no passwords, addresses or translations. */
function prepareProfile(profileDir: string): void {
  const dir = join(profileDir, 'Default');
  const preferences = {
    credentials_enable_service: false,
    autofill: { profile_enabled: false, credit_card_enabled: false },
    translate: { enabled: false },
  };
  mkdirSync(dir, { recursive: true, mode: 0o700 });
  const file = join(dir, 'Preferences');
  try {
    writeFileSync(file, JSON.stringify(preferences), { flag: 'wx', mode: 0o600 });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return;
    // A full disk leaves an empty one, which the next start would take for the browser's own.
    rmSync(file, { force: true });
    throw error;
  }
}

/**
 * A browser that still runs in this profile was left by a main process that was killed; a second one would hand its
 * window over to it and end. It is about to end by itself, unless it is frozen.
 */
async function endLeftover(pid: number, profileDir: string): Promise<void> {
  // The process id may belong to somebody else by now.
  const { stdout } = await run('ps', ['-o', 'args=', '-p', String(pid)]).catch(() => ({ stdout: '' }));
  if (!stdout.includes(profileDir)) return;
  for (const until = Date.now() + GRACE_MS; isRunning(pid) && Date.now() < until;) await delay(50);
  await killGroup(pid);
}

/** Chromium's own lock, except on Windows: a link that names the machine and the process. */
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
    // Gone already.
  }
}
