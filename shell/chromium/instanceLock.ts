// Allows only one running instance for each user-data directory. The running instance listens on a socket there. An
// instance that is started later sends its command line to this socket and exits.
import { createHash } from 'node:crypto';
import { chmodSync, existsSync, mkdirSync, openSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createConnection, createServer, type Server } from 'node:net';
import { homedir, tmpdir, userInfo } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

/** A running instance that takes longer to answer is busy, but still counts as running. */
const ANSWER_TIMEOUT_MS = 3000;
/** A guard file that is older than this was left behind by a crash, because replacing a socket takes only a moment. */
const STALE_GUARD_MS = 5000;
/** The maximum length of a command line that another instance may send. */
const MAX_LENGTH = 1024 * 1024;

export class InstanceLock {
  private server?: Server;
  /** The path of the guard file that keeps other instances from the socket while this one replaces it. */
  private guard?: string;

  constructor(
    private readonly onSecond: (argv: string[]) => void,
    private readonly isEnding: () => boolean,
  ) {}

  /**
   * If another instance is running, sends it the command line and returns false. If the other instance is exiting,
   * waits for its end and takes the lock.
   */
  async take(userDataDir: string, argv: string[]): Promise<boolean> {
    mkdirSync(userDataDir, { recursive: true, mode: 0o700 });
    restrict(userDataDir, 0o700);
    const path = socketPath(userDataDir);
    for (;;) {
      if (await isTakenBy(path, argv)) return false;
      if (await this.claim(path)) return true;
    }
  }

  /** Tries to become the running instance. Returns false if another instance was faster. */
  private async claim(path: string): Promise<boolean> {
    // On Windows, a pipe disappears with its process and can't be opened twice. A socket file stays behind, and if
    // several instances start at the same time, only one of them may replace it.
    if (process.platform === 'win32') return this.listen(path);
    await enter(`${path}.guard`);
    this.guard = `${path}.guard`;
    try {
      if (await ask(path, '')) return false;
      rmSync(path, { force: true });
      const isListening = await this.listen(path);
      restrict(path, 0o600);
      return isListening;
    } finally {
      this.leaveGuard();
    }
  }

  release(): void {
    this.server?.close();
    this.server = undefined;
    // Startup may have been interrupted while the guard existed.
    this.leaveGuard();
  }

  private leaveGuard(): void {
    if (this.guard) rmSync(this.guard, { recursive: true, force: true });
    this.guard = undefined;
  }

  private listen(path: string): Promise<boolean> {
    const server = createServer({ allowHalfOpen: true }, (socket) => {
      let text = '';
      socket.setEncoding('utf8');
      socket.on('error', () => {});
      socket.on('data', (part: string) => {
        text += part;
        if (text.length > MAX_LENGTH) socket.destroy();
      });
      socket.on('end', () => {
        if (this.isEnding()) return void socket.end('ending');
        socket.end('taken');
        const argv = readCommandLine(text);
        if (argv) this.onSecond(argv);
      });
    });
    this.server = server;
    return new Promise((settle, reject) => {
      server.once('error', (error: NodeJS.ErrnoException) =>
        error.code === 'EADDRINUSE' ? settle(false) : reject(error),
      );
      server.listen(path, () => settle(true));
      // The lock alone must not keep the process running.
      server.unref();
    });
  }
}

/** Removes the access of other users, except for the home folder and for shared folders (those with the sticky bit). */
function restrict(path: string, mode: number): void {
  try {
    if (resolve(path) !== homedir() && !(statSync(path).mode & 0o1000)) chmodSync(path, mode);
  } catch {
    // Some file systems don't support permissions.
  }
}

function readCommandLine(text: string): string[] | undefined {
  try {
    const { argv } = JSON.parse(text) as { argv?: unknown };
    if (Array.isArray(argv) && argv.every((argument) => typeof argument === 'string')) return argv;
  } catch {
    // Not a message from another instance of the application.
  }
  return undefined;
}

/**
 * Sends the command line to the running instance, without taking the lock. Scripts call this before they build and
 * start the application. Returns false if no instance is running.
 */
export const passToRunningInstance = async (userDataDir: string, argv: string[]): Promise<boolean> =>
  existsSync(userDataDir) && isTakenBy(socketPath(userDataDir), argv);

async function isTakenBy(path: string, argv: string[]): Promise<boolean> {
  // Until it is restarted, an updated application runs an earlier version, and the first ones ignore a message without
  // `cwd`.
  const message = JSON.stringify({ argv, cwd: '' });
  for (;;) {
    const answer = await ask(path, message);
    if (answer !== 'ending') return answer === 'taken';
    await delay(50);
  }
}

/** Returns the answer of the instance that listens on this path, or `undefined` if there is none. */
function ask(path: string, commandLine: string): Promise<'taken' | 'ending' | undefined> {
  return new Promise((settle) => {
    let answer: 'taken' | 'ending' | undefined;
    const socket = createConnection(path, () => {
      // An instance that closes the connection without an answer has just exited.
      answer = 'ending';
      socket.end(commandLine);
    });
    socket.setEncoding('utf8').on('data', (text) => (answer = String(text) === 'taken' ? 'taken' : 'ending'));
    socket.setTimeout(ANSWER_TIMEOUT_MS, () => {
      answer = 'taken';
      socket.destroy();
    });
    socket.on('error', () => {});
    socket.on('close', () => settle(answer));
  });
}

function socketPath(userDataDir: string): string {
  const inside = join(resolve(userDataDir), 'instance.sock');
  const name = `vexel-tavrin-${createHash('sha256').update(resolve(userDataDir)).digest('hex').slice(0, 16)}`;
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`;
  // The system allows only about a hundred characters for the path of a socket.
  if (Buffer.byteLength(inside) <= 100) return inside;
  // On Linux, don't use the folder for temporary files: all users share it, so another user could create the socket
  // first.
  if (process.platform === 'linux') return `/proc/self/fd/${openSync(userDataDir, 'r')}/instance.sock`;
  const { uid } = userInfo();
  const dir = join(tmpdir(), `vexel-tavrin-${uid}`);
  mkdirSync(dir, { recursive: true, mode: 0o700 });
  if (statSync(dir).uid !== uid) throw new Error(`${dir} belongs to another user.`);
  return join(dir, `${name}.sock`);
}

async function enter(guard: string): Promise<void> {
  for (;;) {
    try {
      // Use an empty file, because on a full disk there may be no room for a folder.
      writeFileSync(guard, '', { flag: 'wx' });
      return;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
    const since = statSync(guard, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
    // `Math.abs`, because the clock may have been set back since.
    if (Math.abs(Date.now() - since) > STALE_GUARD_MS) rmSync(guard, { recursive: true, force: true });
    else await delay(20);
  }
}
