// The newest output of a terminal, for a view that shows it anew.

const MAX_BUFFER_BYTES = 256 * 1024;

/**
 * Measuring and cutting at each piece would cost more than the output itself. So the newest text gathers until it alone
 * is enough, the text before it is dropped then, and the exact cut is made by whoever reads.
 */
export class ReplayBuffer {
  private older = '';
  private newest = '';

  add(text: string): void {
    this.newest += text;
    // No character has fewer bytes than units.
    if (this.newest.length < MAX_BUFFER_BYTES) return;
    this.older = this.newest;
    this.newest = '';
  }

  read(): string {
    return trimToCap(this.older + this.newest, MAX_BUFFER_BYTES);
  }
}

/** The end of the text that fits into so many bytes and begins with a whole character. */
export function trimToCap(text: string, cap: number): string {
  const bytes = Buffer.from(text);
  let start = Math.max(0, bytes.length - cap);
  while (((bytes[start] ?? 0) & 0xc0) === 0x80) start += 1;
  return start === 0 ? text : bytes.toString('utf8', start);
}
