// Deletes a folder in which an agent has worked. Links in it are deleted, but never followed.
import fs from 'node:fs/promises';
import path from 'node:path';

export async function removeFolder(folder: string): Promise<void> {
  const isFolder = await fs.lstat(folder).then(
    (stats) => stats.isDirectory(),
    () => false,
  );
  if (isFolder) await makeWritable(folder);
  await fs.rm(folder, { recursive: true, force: true, maxRetries: 3 });
}

/**
 * Some tools make their cache folders read-only, and nothing can be deleted from such a folder. Files don't matter, and
 * must keep their permissions, because a file may have other names elsewhere (hard links).
 */
async function makeWritable(folder: string): Promise<void> {
  try {
    await fs.chmod(folder, 0o700);
    for (const entry of await fs.readdir(folder, { withFileTypes: true })) {
      if (entry.isDirectory()) await makeWritable(path.join(folder, entry.name));
    }
  } catch {
    // The folder belongs to another user or no longer exists.
  }
}
