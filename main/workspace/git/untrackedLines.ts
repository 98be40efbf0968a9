// Counts the lines of files that git does not know yet, so that they can be listed like changed ones.
import fs from 'node:fs/promises';
import path from 'node:path';
import { folderExists } from '@/main/core/answeringFolder';
import { inBatches } from '@/main/core/inBatches';
import { readChunks, withRegularFile } from '@/main/core/openFile';
import type { UntrackedLineCounts } from '@/shared/types/git';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';

const MAX_CONCURRENT_READS = 32;
/** A zero byte this early makes a file binary. */
const BINARY_SNIFF_BYTES = 8 * 1024;
const LINE_FEED = 0x0a;

/** The paths are relative to the folder. Those that lead out of it or cannot be read are left out. */
export async function countUntrackedLines(cwd: string, paths: readonly string[]): Promise<UntrackedLineCounts> {
  if (!(await folderExists(cwd))) return {};
  const counts = await inBatches(MAX_CONCURRENT_READS, paths, (file) =>
    countLines(cwd, file).then(
      (count) => [[file, count] as const],
      () => [],
    ),
  );
  return Object.fromEntries(counts.flat());
}

async function countLines(cwd: string, relativePath: string): Promise<number | null> {
  const file = path.resolve(cwd, relativePath);
  if (workspaceRelativePath(cwd, file) === null) throw new Error(`path escapes cwd: ${relativePath}`);
  const stats = await fs.lstat(file);
  // Git keeps the target of a link as the link's text.
  if (stats.isSymbolicLink()) return countFileLines([await fs.readlink(file, 'buffer')]);
  if (!stats.isFile()) return 0;
  return withRegularFile(file, fs.constants.O_RDONLY, (handle) => countFileLines(readChunks(handle)));
}

/** Null for a binary file. A last line counts with or without its line feed. */
async function countFileLines(chunks: Iterable<Buffer> | AsyncIterable<Buffer>): Promise<number | null> {
  let examined = 0;
  let lineFeeds = 0;
  let lastByte = LINE_FEED;
  for await (const chunk of chunks) {
    if (examined < BINARY_SNIFF_BYTES && chunk.subarray(0, BINARY_SNIFF_BYTES - examined).includes(0)) return null;
    examined += chunk.length;
    for (let at = chunk.indexOf(LINE_FEED); at !== -1; at = chunk.indexOf(LINE_FEED, at + 1)) lineFeeds++;
    lastByte = chunk.at(-1) ?? lastByte;
  }
  return lastByte === LINE_FEED ? lineFeeds : lineFeeds + 1;
}
