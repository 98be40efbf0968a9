// Files that other programs may read at any moment are written to a temporary file, which then replaces the original.
// So readers see either the old or the new content, never a part. The file keeps its permissions, and a link stays a
// link.
// A new file is accessible only to the user, because these functions are for the application's own data, not for files
// in the user's projects.
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import fsp from 'node:fs/promises';
import path from 'node:path';
import { needsFlush } from '@/shared/utils/fileSystems';
import { PRIVATE_FILE_MODE } from './privateFiles';

type FileContent = string | Uint8Array;

/** Writes the value as indented JSON. If that fails, the file is unchanged. */
export async function atomicWriteJson(file: string, value: unknown): Promise<void> {
  await atomicWriteFile(file, JSON.stringify(value, null, 2));
}

/** `suffix` is appended to the temporary file's name. It must differ between writes that can run at the same time. */
export async function atomicWriteFile(
  file: string,
  content: FileContent,
  suffix = `.${randomUUID()}.tmp`,
): Promise<void> {
  const target = await fsp.realpath(file).catch(() => file);
  const mode = await fsp.stat(target).then(
    (stats) => stats.mode & 0o777,
    () => undefined,
  );
  const temporary = target + suffix;
  try {
    // Flush a new file to disk before it gets its name. Otherwise, it could be empty after a power failure, when the
    // data that it was created from may already be deleted. A replaced file needs this only on some file systems.
    const fileSystem = await fsp.statfs(path.dirname(target)).catch(() => undefined);
    const flush = mode === undefined || needsFlush(fileSystem?.type);
    await fsp.writeFile(temporary, content, { mode: mode ?? PRIVATE_FILE_MODE, flush });
    if (mode !== undefined) await fsp.chmod(temporary, mode);
    await fsp.rename(temporary, target);
  } catch (error) {
    await fsp.rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

/**
 * Like `atomicWriteFile`, but synchronous, for the few places where no other code may run during the write. It never
 * flushes, because that could block the application for seconds.
 */
export function atomicWriteFileSync(file: string, content: FileContent, suffix = `.${process.pid}.tmp`): void {
  let target = file;
  let mode: number | undefined;
  try {
    target = fs.realpathSync(file);
    mode = fs.statSync(target).mode & 0o777;
  } catch {
    // The file doesn't exist yet.
  }
  const temporary = target + suffix;
  try {
    fs.writeFileSync(temporary, content, { mode: mode ?? PRIVATE_FILE_MODE });
    if (mode !== undefined) fs.chmodSync(temporary, mode);
    fs.renameSync(temporary, target);
  } catch (error) {
    try {
      fs.rmSync(temporary, { force: true });
    } catch {
      // The first error is the useful one.
    }
    throw error;
  }
}

const TEMPORARY_NAME = /\.(\d+|[\da-f]{8}(-[\da-f]{4,12}){4})(\.migrating)?\.tmp$/;

/** Removes temporary files in these folders that earlier processes left behind. */
export async function removeBrokenWrites(dirs: readonly string[], before = performance.timeOrigin): Promise<void> {
  for (const dir of dirs) {
    const names = await fsp.readdir(dir).catch((): string[] => []);
    for (const name of names.filter((candidate) => TEMPORARY_NAME.test(candidate))) {
      const file = path.join(dir, name);
      // A newer file may belong to a write of this process that is still running.
      const { mtimeMs } = await fsp.stat(file).catch(() => ({ mtimeMs: Infinity }));
      if (mtimeMs < before) await fsp.rm(file, { force: true }).catch(() => {});
    }
  }
}
