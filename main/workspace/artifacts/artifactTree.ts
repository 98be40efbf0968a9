// The folder in which a design session writes: lists its files and watches it for changes.
import fs from 'node:fs';
import path from 'node:path';
import { createLogger } from '@/main/core/logging';
import { makePrivateDirSync } from '@/main/core/privateFiles';

/** The folder itself is level 0. */
const MAX_LEVEL = 12;
const MAX_ENTRIES = 5000;
/** Folders of tools and build output, and files created by the desktop. */
const SKIPPED_NAMES = new Set(['.git', 'node_modules', 'out', 'dist', '.DS_Store', 'e2e']);

/** A page is written in many steps, so changes are reported once they pause for this long. */
const WATCH_DEBOUNCE_MS = 150;

const log = createLogger('artifacts');

/**
 * Returns the files in the folder and its subfolders, nearest to the top first, and ignores links. `enter` is called
 * with each folder before it is read. All of this is synchronous, so that a watch that `enter` starts misses nothing.
 */
export function listFiles(root: string, enter: (dir: string) => void = () => {}): string[] {
  const files: string[] = [];
  const folders = [{ dir: root, level: 0 }];
  let entryCount = 0;
  for (const { dir, level } of folders) {
    if (entryCount >= MAX_ENTRIES) break;
    if (level > MAX_LEVEL) continue;
    enter(dir);
    const entries = readFolder(dir);
    entryCount += entries.length;
    for (const entry of entries) {
      if (SKIPPED_NAMES.has(entry.name)) continue;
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

/**
 * Watches each folder separately: the system's recursive watch loses a file that was replaced by a rename, and the
 * native service can miss the inner folders of a tree that was created all at once. Returns a function that ends the
 * watch.
 */
export function watchTree(root: string, onChange: () => void): () => void {
  const watches = new Map<string, fs.FSWatcher>();
  let timer: NodeJS.Timeout | undefined;

  const drop = (dir: string) => {
    watches.get(dir)?.close();
    watches.delete(dir);
  };

  const watchFolder = (dir: string) => {
    if (watches.has(dir)) return;
    try {
      const watch = fs.watch(dir, { persistent: false }, (kind, name) => {
        if (kind === 'rename') dropBelow(name === null || name === path.basename(dir) ? dir : path.join(dir, name));
        changed();
      });
      watch.on('error', () => drop(dir));
      watches.set(dir, watch);
    } catch (error) {
      log.warn({ dir }, 'a folder of artifacts cannot be watched', error);
    }
  };

  /** The changed entry may be a folder that was replaced. Its old watch doesn't see what happens in the new folder. */
  const dropBelow = (gone: string) => {
    for (const dir of [...watches.keys()]) if (dir === gone || dir.startsWith(gone + path.sep)) drop(dir);
  };

  const follow = () => {
    const found = new Set<string>();
    try {
      // The agent may have removed the folder to start again.
      makePrivateDirSync(root);
    } catch {
      // There is nothing to watch then.
    }
    listFiles(root, (dir) => {
      found.add(dir);
      watchFolder(dir);
    });
    for (const dir of [...watches.keys()]) if (!found.has(dir)) drop(dir);
  };

  const changed = () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      follow();
      onChange();
    }, WATCH_DEBOUNCE_MS);
  };

  follow();
  return () => {
    clearTimeout(timer);
    for (const dir of [...watches.keys()]) drop(dir);
  };
}
