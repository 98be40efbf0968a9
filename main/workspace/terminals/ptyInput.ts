// Writes typed or pasted text to a terminal whose program may be slow to read it.
import fs from 'node:fs';
import { hasSystemCode } from '@/main/core/errors';

const RETRY_MS = 5;

/**
 * Replaces the library's own writing. The library keeps a CPU core busy while a program doesn't read, and continues
 * after the terminal was closed, possibly into another file that has received the same descriptor.
 */
export class PtyInput {
  private readonly waiting: Buffer[] = [];
  private timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly fd: number,
    /** The descriptor belongs to the terminal as long as the program runs, and a little longer. */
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

/** Returns 0 while the system accepts no more input. */
function tryWrite(fd: number, bytes: Buffer): number {
  try {
    return fs.writeSync(fd, bytes);
  } catch (error) {
    if (hasSystemCode(error, 'EAGAIN')) return 0;
    // The terminal no longer accepts input, so the text is dropped.
    return bytes.length;
  }
}
