// A program in its pseudo-terminal, without the library's gaps: its last lines are not lost, however it ends.
import fs from 'node:fs';
import type { IPty } from '@lydell/node-pty';
import { hasSystemCode } from '@/main/core/errors';
import { PtyInput } from './ptyInput';

/** How soon a paused terminal notices that its program has ended. The library drops what is unread 200 ms after that. */
const PAUSED_EXIT_POLL_MS = 50;

/** A fast program's output comes in thousands of small pieces, each of which would cost the page a message. */
const GATHER_MS = 8;

export interface PtyProcessEvents {
  data(text: string): void;
  /** After all of its output. */
  exit(exitCode: number, signal?: number): void;
}

/** What the library has beyond its own types, except on Windows. */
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

  /** The first piece after a silence, such as the echo of a key, goes on at once. */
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

  /** Reads no more, which makes the program wait once the system holds as much of its output as it can. */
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
      this.pty.kill(process.platform === 'win32' ? undefined : signal);
    } catch {
      // It has ended by itself.
    }
    this.release();
  }

  /** The library tells it only when it has closed the terminal too. */
  private hasEnded(): boolean {
    try {
      process.kill(this.pty.pid, 0);
      return false;
    } catch (error) {
      // One that has taken on another user's rights, like sudo, refuses the question and still runs.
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

/** While somebody has the device open, the system keeps what a program printed before it ended. */
function openDevice(name: string | undefined): number | undefined {
  try {
    return name ? fs.openSync(name, fs.constants.O_RDWR | fs.constants.O_NOCTTY) : undefined;
  } catch {
    // The terminal works without it.
    return undefined;
  }
}
