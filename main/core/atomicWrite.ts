// Files that others may read at any moment are written beside their place and then moved onto it, so that a reader
// finds the old content or the new, never a half. The file keeps its access rights, and a link stays a link.
// A new file is the user's alone: this is for the application's own data, not for files in the user's projects.
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import fsp from 'node:fs/promises';
import path from 'node:path';
import { PRIVATE_FILE_MODE } from './privateFiles';

type FileContent = string | Uint8Array;

/** Writes the value as indented JSON. On failure the file is as it was. */
export async function atomicWriteJson(file: string, value: unknown): Promise<void> {
  await atomicWriteFile(file, JSON.stringify(value, null, 2));
}

/** `suffix` makes the temporary file's name; it must differ between writes that can run at the same time. */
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
    // When the power fails, file systems see to it that a replaced file has its old content or the new one. A new file
    // they leave empty, and what it was made from may be gone by then: it goes to the disk before it gets its name.
    await fsp.writeFile(temporary, content, { mode: mode ?? PRIVATE_FILE_MODE, flush: mode === undefined });
    if (mode !== undefined) await fsp.chmod(temporary, mode);
    await fsp.rename(temporary, target);
  } catch (error) {
    await fsp.rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

/** The same for the few places where nothing may come between. */
export function atomicWriteFileSync(file: string, content: FileContent, suffix = `.${process.pid}.tmp`): void {
  let target = file;
  let mode: number | undefined;
  try {
    target = fs.realpathSync(file);
    mode = fs.statSync(target).mode & 0o777;
  } catch {
    // It is a new file.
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
      // The first failure is the one that tells something.
    }
    throw error;
  }
}

const TEMPORARY_NAME = /\.(\d+|[\da-f]{8}(-[\da-f]{4,12}){4})(\.migrating)?\.tmp$/;

/** Removes what writes have left in these folders that ended with an earlier process. */
export async function removeBrokenWrites(dirs: readonly string[], before = performance.timeOrigin): Promise<void> {
  for (const dir of dirs) {
    const names = await fsp.readdir(dir).catch((): string[] => []);
    for (const name of names.filter((candidate) => TEMPORARY_NAME.test(candidate))) {
      const file = path.join(dir, name);
      // One of this process may be under way.
      const { mtimeMs } = await fsp.stat(file).catch(() => ({ mtimeMs: Infinity }));
      if (mtimeMs < before) await fsp.rm(file, { force: true }).catch(() => {});
    }
  }
}
