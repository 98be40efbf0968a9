// Reads a log line by line, in pieces, so that a long one keeps nothing else waiting.
import { isUtf8 } from 'node:buffer';
import type fs from 'node:fs/promises';

const PIECE_BYTES = 1024 * 1024;
const NEWLINE = 10;

/**
 * `take` gets one line after the other, with the positions in the file at which it begins and ends. When it answers false,
 * the reading ends without a result. `valid` tells whether the bytes were whole characters.
 */
export async function readLines(
  handle: fs.FileHandle,
  take: (line: string, start: number, end: number) => boolean,
  pieceBytes = PIECE_BYTES,
): Promise<{ valid: boolean } | undefined> {
  let valid = true;
  let buffer = Buffer.allocUnsafe(pieceBytes);
  let filled = 0;
  /** Where the buffer begins in the file. */
  let position = 0;
  for (;;) {
    if (filled === buffer.length) buffer = Buffer.concat([buffer], buffer.length * 2);
    const { bytesRead } = await handle.read(buffer, filled, buffer.length - filled, position + filled);
    const read = buffer.subarray(0, filled + bytesRead);
    // Only whole lines are taken: the last one may go on in the next piece.
    let start = 0;
    for (let end = read.indexOf(NEWLINE, filled); end >= 0; end = read.indexOf(NEWLINE, start)) {
      if (!take(read.toString('utf8', start, end), position + start, position + end)) return undefined;
      start = end + 1;
    }
    if (bytesRead === 0)
      return take(read.toString('utf8', start), position + start, position + read.length)
        ? { valid: valid && isUtf8(read.subarray(start)) }
        : undefined;
    valid &&= isUtf8(read.subarray(0, start));
    read.copyWithin(0, start);
    filled = read.length - start;
    position += start;
  }
}
