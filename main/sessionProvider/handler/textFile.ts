// Reads a text file for the agent, or some of its lines, piece by piece. The file may be of any size, and the answer is
// limited: a very long one freezes the window while it is written, and is more than the agent can use.
import { constants } from 'node:fs';
import { readChunks, withRegularFile } from '@/main/core/openFile';

const LINE_FEED = 0x0a;
/** So much text goes into one answer, from files and from commands. */
export const MAX_TEXT_BYTES = 10 * 1024 * 1024;

/** `first` counts from 0. */
export function readTextLines(file: string, first: number, count: number): Promise<string> {
  return withRegularFile(file, constants.O_RDONLY, async (handle) => {
    const kept: Buffer[] = [];
    let size = 0;
    let toSkip = first;
    let toTake = count;
    for await (const chunk of readChunks(handle)) {
      const skipped = passLines(chunk, 0, toSkip);
      const taken = passLines(chunk, skipped.end, toTake);
      toSkip = skipped.left;
      toTake = taken.left;
      kept.push(Buffer.from(chunk.subarray(skipped.end, taken.end)));
      size += taken.end - skipped.end;
      if (size > MAX_TEXT_BYTES) throw new Error('This is more than 10 MB of text. Read fewer lines at a time.');
      if (toTake === 0) break;
    }
    // The last of the lines is given without its line feed.
    const end = toTake === 0 && size > 0 ? size - 1 : size;
    return Buffer.concat(kept).toString('utf8', 0, end);
  });
}

/** The place in the chunk after so many lines, and how many of them go on in the next chunk. */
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
