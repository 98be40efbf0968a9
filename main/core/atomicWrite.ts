// Files that others may read at any moment are written beside their place and then moved onto it, so that a reader
// finds the old content or the new, never a half.
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import fsp from 'node:fs/promises';

type FileContent = string | Uint8Array;

/** Writes the value as indented JSON. On failure the file is as it was. */
export async function atomicWriteJson(file: string, value: unknown): Promise<void> {
  await atomicWriteFile(file, JSON.stringify(value, null, 2));
}

/** `temporary` must lie in the file's own directory. An existing file keeps its access rights. */
export async function atomicWriteFile(file: string, content: FileContent, temporary = `${file}.${randomUUID()}.tmp`): Promise<void> {
  const mode = await fsp.stat(file).then((stats) => stats.mode & 0o777, () => undefined);
  try {
    await fsp.writeFile(temporary, content, { mode });
    if (mode !== undefined) await fsp.chmod(temporary, mode);
    await fsp.rename(temporary, file);
  } catch (error) {
    await fsp.rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

/** The same for the few places where the caller must not be interrupted. */
export function atomicWriteFileSync(file: string, content: FileContent, temporary = `${file}.${process.pid}.tmp`): void {
  const mode = fs.statSync(file, { throwIfNoEntry: false })?.mode;
  try {
    fs.writeFileSync(temporary, content, { mode: mode === undefined ? undefined : mode & 0o777 });
    if (mode !== undefined) fs.chmodSync(temporary, mode & 0o777);
    fs.renameSync(temporary, file);
  } catch (error) {
    try {
      fs.rmSync(temporary, { force: true });
    } catch {
      // The first failure is the one that tells something.
    }
    throw error;
  }
}
