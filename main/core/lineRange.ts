// Reads some lines of a text file in chunks, so that the file can have any size.
import { constants } from 'node:fs';
import { readChunks, withRegularFile } from './openFile';

const LINE_FEED = 0x0a;

/**
 * Returns the text of `count` lines, starting at line `first`, which counts from 0. By default, returns all lines. The
 * result is null if the text is longer than `maxBytes`.
 */
export function readLineRange(file: string, maxBytes: number, first = 0, count = Infinity): Promise<Buffer | null> {
  return withRegularFile(file, constants.O_RDONLY, async (handle) => {
    const kept: Buffer[] = [];
    let size = 0;
    let toSkip = first;
    let toTake = Math.max(0, count);
    for await (const chunk of readChunks(handle)) {
      const skipped = passLines(chunk, 0, toSkip);
      const taken = passLines(chunk, skipped.end, toTake);
      toSkip = skipped.left;
      toTake = taken.left;
      kept.push(Buffer.from(chunk.subarray(skipped.end, taken.end)));
      size += taken.end - skipped.end;
      if (size > maxBytes) return null;
      if (toTake === 0) break;
    }
    // The last line is returned without its line feed.
    return Buffer.concat(kept, toTake === 0 && size > 0 ? size - 1 : size);
  });
}

/** Returns the position after `count` lines and, if the chunk ends before that, how many lines are still missing. */
function passLines(chunk: Buffer, start: number, count: number): { end: number; left: number } {
  let end = start;
  let left = count;
  while (left > 0 && end < chunk.length) {
    const lineFeed = chunk.indexOf(LINE_FEED, end);
    if (lineFeed === -1) return { end: chunk.length, left };
    end = lineFeed + 1;
    left -= 1;
  }
  return { end, left };
}
