// One running instance for each user-data directory. The running one listens on a socket there; a later start finds
// it, hands over its command line and is refused.
import { createHash } from 'node:crypto';
import { chmodSync, existsSync, mkdirSync, openSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createConnection, createServer, type Server } from 'node:net';
import { homedir, tmpdir, userInfo } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

export interface CommandLine {
  argv: string[];
  cwd: string;
}

/** A running instance that takes longer to answer is busy, but there. */
const ANSWER_MS = 3000;
/** Taking over a dead instance's socket lasts a moment; a guard left for longer was left by a crash. */
const GUARD_MS = 5000;
/** The longest command line that another start may send. */
const MAX_LENGTH = 1024 * 1024;

export class InstanceLock {
  private server?: Server;
  /** Keeps other starts from the socket while this one replaces it. */
  private guard?: string;

  constructor(
    private readonly onSecond: (commandLine: CommandLine) => void,
    private readonly isEnding: () => boolean,
  ) {}

  /** False when another instance runs; it has the command line then. One that is ending is waited for. */
  async take(userDataDir: string, commandLine: CommandLine): Promise<boolean> {
    mkdirSync(userDataDir, { recursive: true, mode: 0o700 });
    restrict(userDataDir, 0o700);
    const path = socketPath(userDataDir);
    for (;;) {
      if (await isTakenBy(path, commandLine)) return false;
      if (await this.claim(path)) return true;
    }
  }

  /** False when another start was faster. */
  private async claim(path: string): Promise<boolean> {
    // A pipe of Windows vanishes with its process and cannot be listened on twice. A socket file stays behind, and of
    // several starts at the same time only one may replace it.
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
    // The start may have been called off half-way.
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
        const commandLine = readCommandLine(text);
        if (commandLine) this.onSecond(commandLine);
      });
    });
    this.server = server;
    return new Promise((settle, reject) => {
      server.once('error', (error: NodeJS.ErrnoException) =>
        error.code === 'EADDRINUSE' ? settle(false) : reject(error),
      );
      server.listen(path, () => settle(true));
      // The lock alone keeps nobody alive.
      server.unref();
    });
  }
}

/** Keeps other users out; never out of the home folder, or of one that its sticky bit marks as everybody's. */
function restrict(path: string, mode: number): void {
  try {
    if (resolve(path) !== homedir() && !(statSync(path).mode & 0o1000)) chmodSync(path, mode);
  } catch {
    // Some disks know no rights.
  }
}

function readCommandLine(text: string): CommandLine | undefined {
  try {
    const { argv, cwd } = JSON.parse(text) as Partial<CommandLine>;
    const isList = Array.isArray(argv) && argv.every((argument) => typeof argument === 'string');
    if (isList && typeof cwd === 'string') return { argv, cwd };
  } catch {
    // Nothing that a start of ours would send.
  }
  return undefined;
}

/** For a starter that has work to do first: false when no instance runs there that could take the command line. */
export const handOver = async (userDataDir: string, commandLine: CommandLine): Promise<boolean> =>
  existsSync(userDataDir) && isTakenBy(socketPath(userDataDir), commandLine);

async function isTakenBy(path: string, commandLine: CommandLine): Promise<boolean> {
  for (;;) {
    const answer = await ask(path, JSON.stringify(commandLine));
    if (answer !== 'ending') return answer === 'taken';
    await delay(50);
  }
}

/** What the instance at that path answers to a command line; nothing when there is none. */
function ask(path: string, commandLine: string): Promise<'taken' | 'ending' | undefined> {
  return new Promise((settle) => {
    let answer: 'taken' | 'ending' | undefined;
    const socket = createConnection(path, () => {
      // One that hangs up without a word has just ended.
      answer = 'ending';
      socket.end(commandLine);
    });
    socket.setEncoding('utf8').on('data', (text) => (answer = String(text) === 'taken' ? 'taken' : 'ending'));
    socket.setTimeout(ANSWER_MS, () => {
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
  // The system allows about a hundred characters for a socket's path.
  if (Buffer.byteLength(inside) <= 100) return inside;
  // The folder for temporary files belongs to everybody on Linux, so another user could take the place there.
  if (process.platform === 'linux') return `/proc/self/fd/${openSync(userDataDir, 'r')}/instance.sock`;
  const { uid } = userInfo();
  const dir = join(tmpdir(), `vexel-tavrin-${uid}`);
  mkdirSync(dir, { recursive: true, mode: 0o700 });
  if (statSync(dir).uid !== uid) throw new Error(`${dir} belongs to somebody else.`);
  return join(dir, `${name}.sock`);
}

async function enter(guard: string): Promise<void> {
  for (;;) {
    try {
      // An empty file, since a folder would need room that a full disk doesn't have.
      writeFileSync(guard, '', { flag: 'wx' });
      return;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
    const since = statSync(guard, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
    // The clock may have been put back since.
    if (Math.abs(Date.now() - since) > GUARD_MS) rmSync(guard, { recursive: true, force: true });
    else await delay(20);
  }
}
