// A program in its pseudo-terminal. Fixes a gap in the library, which can lose the last output of a program.
import fs from 'node:fs';
import type { IPty } from '@lydell/node-pty';
import { hasSystemCode } from '@/main/core/errors';
import { PtyInput } from './ptyInput';

/**
 * How often a paused terminal checks whether its program has ended. The library drops unread output 200 ms after the
 * end.
 */
const PAUSED_EXIT_POLL_MS = 50;

/** A fast program produces thousands of small chunks, so they are combined to save messages to the page. */
const GATHER_MS = 8;

export interface PtyProcessEvents {
  data(text: string): void;
  /** Emitted after all output. */
  exit(exitCode: number, signal?: number): void;
}

/** Members that exist in the library but not in its types. They are missing on Windows. */
export type Pty = IPty & { fd?: number; ptsName?: string };

export class PtyProcess {
  private readonly input: PtyInput | undefined;
  private device: number | undefined;
  private pauseTimer: NodeJS.Timeout | undefined;
  private gatherTimer: NodeJS.Timeout | undefined;
  private gathered = '';

  constructor(
    private readonly pty: Pty,
    private readonly events: PtyProcessEvents,
  ) {
    this.device = openDevice(pty.ptsName);
    if (pty.fd !== undefined && pty.ptsName) this.input = new PtyInput(pty.fd, () => this.hasEnded());
    pty.onData((text) => this.gather(text));
    pty.onExit(({ exitCode, signal }) => {
      this.deliver();
      this.release();
      events.exit(exitCode, signal || undefined);
    });
  }

  get pid(): number {
    return this.pty.pid;
  }

  /** The first chunk after a pause, such as the echo of a key, is delivered immediately. */
  private gather(text: string): void {
    this.gathered += text;
    if (this.gatherTimer) return;
    this.deliver();
    this.gatherTimer = setTimeout(() => {
      this.gatherTimer = undefined;
      if (this.gathered) this.gather('');
    }, GATHER_MS);
  }

  private deliver(): void {
    const text = this.gathered;
    this.gathered = '';
    if (text) this.events.data(text);
  }

  write(text: string): void {
    (this.input ?? this.pty).write(text);
  }

  resize(cols: number, rows: number): void {
    this.pty.resize(cols, rows);
  }

  /** Stops reading. The program then blocks as soon as the system's buffer for its output is full. */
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

  /** Doesn't wait for the last output. */
  kill(signal?: NodeJS.Signals): void {
    try {
      this.pty.kill(process.platform === 'win32' ? undefined : signal);
    } catch {
      // The program has already ended.
    }
    this.release();
  }

  /** The library reports the end only after it has closed the terminal too. */
  private hasEnded(): boolean {
    try {
      process.kill(this.pty.pid, 0);
      return false;
    } catch (error) {
      // A program that runs as another user, such as sudo, gives EPERM and is still running.
      return hasSystemCode(error, 'ESRCH');
    }
  }

  private release(): void {
    this.resume();
    this.input?.end();
    if (this.device !== undefined) fs.closeSync(this.device);
    this.device = undefined;
  }
}

/** As long as the device is open, the system keeps what a program printed before it ended. */
function openDevice(name: string | undefined): number | undefined {
  try {
    return name ? fs.openSync(name, fs.constants.O_RDWR | fs.constants.O_NOCTTY) : undefined;
  } catch {
    // The terminal also works without it.
    return undefined;
  }
}
