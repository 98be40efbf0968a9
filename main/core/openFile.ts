// Opens files that other programs may replace at any moment. A path that was just checked can already lead to another
// file, or to a pipe that never responds. So the file is opened first, and then the open file is checked.
import fs from 'node:fs/promises';
import { devNull } from 'node:os';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';

const { O_NONBLOCK, O_RDONLY } = fs.constants;
const CHUNK_SIZE = 64 * 1024;

/**
 * Waiting for a pipe or a device may take forever, and would block one of the few threads that do all file work. So the
 * file is opened without waiting, and only a regular file is used.
 */
export async function withRegularFile<T>(
  file: string,
  flags: number,
  use: (handle: fs.FileHandle) => Promise<T>,
): Promise<T> {
  const handle = await fs.open(file, flags | O_NONBLOCK);
  try {
    const stats = await handle.stat();
    // Folders and the null device are allowed too: reading a folder fails with the system's own error code, and the
    // null device responds immediately.
    if (!stats.isFile() && !stats.isDirectory() && file !== devNull) throw new Error(`${file} is not a regular file`);
    return await use(handle);
  } finally {
    await handle.close();
  }
}

/** Uses a file only if it is inside the folder after all links are resolved. Otherwise returns null. */
export function withFileInside<T>(
  folder: string,
  file: string,
  use: (handle: fs.FileHandle, realPath: string) => Promise<T>,
): Promise<T | null> {
  return withRegularFile(file, O_RDONLY, async (handle) => {
    const [realPath, realFolder] = await Promise.all([pathOfOpenFile(handle, file), fs.realpath(folder)]);
    return workspaceRelativePath(realFolder, realPath) === null ? null : use(handle, realPath);
  });
}

async function pathOfOpenFile(handle: fs.FileHandle, file: string): Promise<string> {
  // Linux appends " (deleted)" to the name of a file that has been replaced since.
  if (process.platform === 'linux') return fs.readlink(`/proc/self/fd/${handle.fd}`);
  // Other systems only show where the path leads now, so check that it is still the same file.
  const realPath = await fs.realpath(file);
  const [opened, found] = await Promise.all([handle.stat({ bigint: true }), fs.lstat(realPath, { bigint: true })]);
  if (opened.dev !== found.dev || opened.ino !== found.ino)
    throw new Error(`${file} was replaced while it was being opened`);
  return realPath;
}

/** If `length` is given, reads at most that many bytes from the start. */
export const readRegularFile = (file: string, length?: number): Promise<Buffer> =>
  withRegularFile(file, O_RDONLY, (handle) => (length === undefined ? handle.readFile() : readStart(handle, length)));

/** To reject files above a limit, request one byte more than the limit. */
export async function readStart(handle: fs.FileHandle, length: number): Promise<Buffer> {
  const { size } = await handle.stat();
  if (size === 0) return readStartOfUnknownSize(handle, length);
  const buffer = Buffer.alloc(Math.min(length, size));
  let filled = 0;
  while (filled < buffer.length) {
    const { bytesRead } = await handle.read(buffer, filled, buffer.length - filled, filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return buffer.subarray(0, filled);
}

/** Linux reports no size for the files under /proc, and some of them don't fit into memory. */
async function readStartOfUnknownSize(handle: fs.FileHandle, length: number): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let filled = 0;
  for await (const chunk of readChunks(handle)) {
    chunks.push(Buffer.from(chunk));
    filled += chunk.length;
    if (filled >= length) break;
  }
  return Buffer.concat(chunks).subarray(0, length);
}

/** Each chunk is only valid until the next one is requested. */
export async function* readChunks(handle: fs.FileHandle): AsyncGenerator<Buffer> {
  const buffer = Buffer.allocUnsafe(CHUNK_SIZE);
  for (;;) {
    const { bytesRead } = await handle.read(buffer, 0, CHUNK_SIZE);
    if (bytesRead === 0) return;
    yield buffer.subarray(0, bytesRead);
  }
}
