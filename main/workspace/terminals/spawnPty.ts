// Starts a program in a pseudo-terminal. What the native library leaves to its callers is done here: a start that cannot
// succeed fails at once, and the last lines of a program are not lost when it ends.
import fs from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import type * as NodePty from 'node-pty';
import { TERMINAL_TYPE } from './spawnEnvironment';

export interface PtyProgram {
  file: string;
  args: string[];
  cwd: string;
  env: Record<string, string>;
  cols: number;
  rows: number;
}

export interface PtyProgramEvents {
  data(text: string): void;
  /** After all of its output. */
  exit(exitCode: number, signal?: number): void;
}

/** How soon a paused terminal notices that its program has ended. The library drops what is unread 200 ms after that. */
const PAUSED_EXIT_POLL_MS = 50;

const isWindows = process.platform === 'win32';
const require = createRequire(import.meta.url);

/** Loaded at the first terminal: the application also runs where it could not be installed. */
function loadLibrary(): typeof NodePty {
  try {
    if (process.platform === 'darwin') allowSpawnHelper();
    return require('node-pty') as typeof NodePty;
  } catch (error) {
    throw new Error(
      'Terminals are not installed. Install Python, make and a C++ compiler, run "npm ci" in the application\'s folder, then start the application again.',
      { cause: error },
    );
  }
}

/** The package comes without its right to run. */
function allowSpawnHelper(): void {
  const folder = path.dirname(require.resolve('node-pty/package.json'));
  for (const built of ['build/Release', `prebuilds/darwin-${process.arch}`]) {
    const helper = path.join(folder, built, 'spawn-helper');
    if (fs.existsSync(helper)) fs.chmodSync(helper, 0o755);
  }
}

/** The library would start a process all the same, which ends without a word. */
function checkProgram({ file, cwd, env }: PtyProgram): void {
  if (!fs.statSync(cwd, { throwIfNoEntry: false })?.isDirectory()) {
    throw new Error(`The folder "${cwd}" does not exist. Put it back, then try again.`);
  }
  // Windows has rules of its own for finding a program, and there the library says when there is none.
  if (isWindows) return;
  const places = file.includes('/') ? [cwd] : (env.PATH ?? '').split(path.delimiter);
  if (!places.some((place) => isProgram(path.resolve(cwd, place, file)))) {
    throw new Error(`The program "${file}" was not found or may not be run. Install it, then try again.`);
  }
}

function isProgram(file: string): boolean {
  try {
    fs.accessSync(file, fs.constants.X_OK);
    return fs.statSync(file).isFile();
  } catch {
    return false;
  }
}

export class PtyProcess {
  private pauseTimer: NodeJS.Timeout | undefined;
  private heldDevice: number | undefined;

  constructor(
    private readonly pty: NodePty.IPty,
    events: PtyProgramEvents,
  ) {
    this.holdDevice();
    pty.onData((text) => events.data(text));
    pty.onExit(({ exitCode, signal }) => {
      this.resume();
      this.releaseDevice();
      events.exit(exitCode, signal || undefined);
    });
  }

  write(data: string): void {
    this.pty.write(data);
  }

  resize(cols: number, rows: number): void {
    this.pty.resize(cols, rows);
  }

  /** Stops reading, which makes the program wait once the system's own buffer is full. */
  pause(): void {
    if (this.pauseTimer || this.hasEnded()) return;
    this.pty.pause();
    this.pauseTimer = setInterval(() => {
      if (this.hasEnded()) this.resume();
    }, PAUSED_EXIT_POLL_MS);
  }

  resume(): void {
    if (!this.pauseTimer) return;
    clearInterval(this.pauseTimer);
    this.pauseTimer = undefined;
    this.pty.resume();
  }

  /** Its last output is not waited for. */
  kill(signal?: NodeJS.Signals): void {
    try {
      this.pty.kill(isWindows ? undefined : signal);
    } catch {
      // It has ended by itself.
    }
    this.resume();
    this.releaseDevice();
  }

  /** The library knows only when it has closed the terminal too. */
  private hasEnded(): boolean {
    try {
      process.kill(this.pty.pid, 0);
      return false;
    } catch {
      return true;
    }
  }

  /** The system may drop what is unread when nobody has the device open any more. */
  private holdDevice(): void {
    const { ptsName } = this.pty as NodePty.IPty & { ptsName?: string };
    if (!ptsName) return;
    try {
      this.heldDevice = fs.openSync(ptsName, fs.constants.O_RDWR | fs.constants.O_NOCTTY);
    } catch {
      // The terminal works without it.
    }
  }

  private releaseDevice(): void {
    if (this.heldDevice !== undefined) fs.closeSync(this.heldDevice);
    this.heldDevice = undefined;
  }
}

export function spawnPty(program: PtyProgram, events: PtyProgramEvents): PtyProcess {
  const library = loadLibrary();
  checkProgram(program);
  const { file, args, ...options } = program;
  return new PtyProcess(library.spawn(file, args, { name: TERMINAL_TYPE, ...options }), events);
}
