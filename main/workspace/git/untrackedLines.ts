// Counts the lines of untracked files, so that they can be listed like changed ones.
import fs from 'node:fs/promises';
import path from 'node:path';
import { folderExists } from '@/main/core/responsiveFolder';
import { inBatches } from '@/main/core/inBatches';
import { readChunks, withRegularFile } from '@/main/core/openFile';
import type { UntrackedLineCounts } from '@/shared/types/git';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';

const MAX_CONCURRENT_READS = 32;
/** A file with a zero byte in this first part counts as binary. */
const BINARY_SNIFF_BYTES = 8 * 1024;
const LINE_FEED = 0x0a;

/** The paths are relative to the folder. Paths that lead outside it or can't be read are left out. */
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
  // Git stores the target of a link as its content.
  if (stats.isSymbolicLink()) return countFileLines([await fs.readlink(file, 'buffer')]);
  if (!stats.isFile()) return 0;
  return withRegularFile(file, fs.constants.O_RDONLY, (handle) => countFileLines(readChunks(handle)));
}

/** Returns null for a binary file. The last line counts even without a line feed. */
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
