// Keeps the newest output of a terminal, for a view that shows it again.

const MAX_BUFFER_BYTES = 256 * 1024;

/**
 * Measuring and cutting the text for each chunk would cost more than the output itself. So text accumulates in `newest`
 * until that alone is long enough. The older text is then dropped, and `read` cuts to the exact length.
 */
export class ReplayBuffer {
  private older = '';
  private newest = '';

  add(text: string): void {
    this.newest += text;
    // Every UTF-16 unit takes at least one byte in UTF-8, so there are enough bytes now.
    if (this.newest.length < MAX_BUFFER_BYTES) return;
    this.older = this.newest;
    this.newest = '';
  }

  read(): string {
    return trimToCap(this.older + this.newest, MAX_BUFFER_BYTES);
  }
}

/** Returns the end of the text that fits into `cap` bytes and begins with a complete character. */
export function trimToCap(text: string, cap: number): string {
  const bytes = Buffer.from(text);
  let start = Math.max(0, bytes.length - cap);
  while (((bytes[start] ?? 0) & 0xc0) === 0x80) start += 1;
  return start === 0 ? text : bytes.toString('utf8', start);
}
