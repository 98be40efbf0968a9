// Reads a log line by line, in chunks, so that a long log doesn't block other work.
import { isUtf8 } from 'node:buffer';
import type fs from 'node:fs/promises';

const CHUNK_BYTES = 1024 * 1024;
const NEWLINE = 10;

/**
 * Calls `take` with each line and the positions in the file at which the line begins and ends. Returns whether the whole
 * file was valid UTF-8.
 */
export async function readLines(
  handle: fs.FileHandle,
  take: (line: string, start: number, end: number) => void,
  chunkBytes = CHUNK_BYTES,
): Promise<boolean> {
  let isValid = true;
  let buffer = Buffer.allocUnsafe(chunkBytes);
  let filled = 0;
  /** The buffer's position in the file. */
  let position = 0;
  for (;;) {
    if (filled === buffer.length) buffer = Buffer.concat([buffer], buffer.length * 2);
    const { bytesRead } = await handle.read(buffer, filled, buffer.length - filled, position + filled);
    const read = buffer.subarray(0, filled + bytesRead);
    // Only complete lines are passed on: the last one may continue in the next chunk.
    let start = 0;
    for (let end = read.indexOf(NEWLINE, filled); end >= 0; end = read.indexOf(NEWLINE, start)) {
      take(read.toString('utf8', start, end), position + start, position + end);
      start = end + 1;
    }
    if (bytesRead === 0) {
      take(read.toString('utf8', start), position + start, position + read.length);
      return isValid && isUtf8(read.subarray(start));
    }
    isValid &&= isUtf8(read.subarray(0, start));
    read.copyWithin(0, start);
    filled = read.length - start;
    position += start;
  }
}
