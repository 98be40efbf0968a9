// What is typed or pasted into a terminal, for a program that may be slow to read it.
import fs from 'node:fs';
import { hasSystemCode } from '@/main/core/errors';

const RETRY_MS = 5;

/**
 * Used in place of the library's own writing. That keeps a processor busy for as long as a program doesn't read, and goes
 * on after the terminal is closed, into whatever file has been given its number by then.
 */
export class PtyInput {
  private readonly waiting: Buffer[] = [];
  private timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly fd: number,
    /** The number is the terminal's for as long as the program runs, and a little longer. */
    private readonly hasEnded: () => boolean,
  ) {}

  write(text: string): void {
    this.waiting.push(Buffer.from(text));
    if (!this.timer) this.flush();
  }

  end(): void {
    clearTimeout(this.timer);
    this.waiting.length = 0;
  }

  private flush(): void {
    this.timer = undefined;
    for (let next = this.waiting[0]; next; next = this.waiting[0]) {
      if (this.hasEnded()) return this.end();
      const written = tryWrite(this.fd, next);
      if (written < next.length) {
        this.waiting[0] = next.subarray(written);
        this.timer = setTimeout(() => this.flush(), RETRY_MS);
        return;
      }
      this.waiting.shift();
    }
  }
}

/** 0 while the system takes no more. */
function tryWrite(fd: number, bytes: Buffer): number {
  try {
    return fs.writeSync(fd, bytes);
  } catch (error) {
    if (hasSystemCode(error, 'EAGAIN')) return 0;
    // The terminal takes nothing more.
    return bytes.length;
  }
}
