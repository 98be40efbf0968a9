// Finds the files that a design session has created in its folder.
import fs from 'node:fs';
import path from 'node:path';

/** The folder itself is level 0. */
const MAX_LEVEL = 12;
const MAX_ENTRIES = 5000;
/** Folders of tools and build output, and files created by the desktop. */
const SKIPPED_NAMES = new Set(['.git', 'node_modules', 'out', 'dist', '.DS_Store', 'e2e']);

/** Expects a path relative to the session's folder. */
export const isSkipped = (file: string): boolean => file.split(path.sep).some((name) => SKIPPED_NAMES.has(name));

/** Returns the files in the folder and its subfolders, nearest to the top first, and ignores links. */
export function listFiles(root: string): string[] {
  const files: string[] = [];
  const folders = [{ dir: root, level: 0 }];
  let entryCount = 0;
  for (const { dir, level } of folders) {
    if (entryCount >= MAX_ENTRIES) break;
    if (level > MAX_LEVEL) continue;
    const entries = readFolder(dir);
    entryCount += entries.length;
    for (const entry of entries) {
      if (isSkipped(entry.name)) continue;
      const file = path.join(dir, entry.name);
      if (entry.isDirectory()) folders.push({ dir: file, level: level + 1 });
      else if (entry.isFile()) files.push(file);
    }
  }
  return files;
}

/** Returns an empty list if the folder can't be read or no longer exists. */
function readFolder(dir: string): fs.Dirent[] {
  try {
    return fs.readdirSync(dir, { withFileTypes: true });
  } catch {
    return [];
  }
}
