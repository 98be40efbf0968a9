// Removes a worktree. It may contain many links to the user's own checkout, so links are never followed, and nothing
// outside the folder of all worktrees is touched.
import fsp from 'node:fs/promises';
import path from 'node:path';
import { createLogger } from '@/main/core/logging';
import { runGit } from '../git/runGit';

const log = createLogger('worktrees');

interface WorktreePlace {
  repoPath: string;
  worktreePath: string;
  worktreesRoot: string;
}

/**
 * Never throws; what can't be removed is logged. If the worktree's folder is already gone, git's record of it is
 * removed.
 */
export async function removeWorktree({ repoPath, worktreePath, worktreesRoot }: WorktreePlace): Promise<void> {
  const parent = path.dirname(worktreePath);
  if (path.dirname(parent) !== path.resolve(worktreesRoot) || (await isLink(parent))) return;
  const unregister = () =>
    // With `--force` twice, git also removes a locked worktree. Git locks a new one until it is complete.
    runGit(repoPath, ['worktree', 'remove', '--force', '--force', worktreePath]).catch(() => {});

  // Git would follow a link and remove the worktree that it leads to.
  const isLinked = await isLink(worktreePath);
  if (!isLinked) await unregister();
  if (await exists(worktreePath)) {
    if (!isLinked) await makeWritable(worktreePath);
    await fsp
      .rm(worktreePath, { recursive: true, force: true, maxRetries: 3 })
      .then(unregister, (error) => log.warn('worktree not removed', error));
  }
  await pruneEmptyParents(worktreePath, worktreesRoot);
}

/**
 * Some tools make their cache folders read-only, and nothing can be deleted from such a folder. Files don't matter, and
 * must keep their permissions, because a file may have other names outside the worktree (hard links).
 */
async function makeWritable(folder: string): Promise<void> {
  try {
    await fsp.chmod(folder, 0o700);
    for (const entry of await fsp.readdir(folder, { withFileTypes: true })) {
      if (entry.isDirectory()) await makeWritable(path.join(folder, entry.name));
    }
  } catch {
    // The folder belongs to another user or no longer exists.
  }
}

/** Removes the empty folders between the path and the root, which stays. */
async function pruneEmptyParents(childPath: string, worktreesRoot: string): Promise<void> {
  const root = path.resolve(worktreesRoot) + path.sep;
  try {
    for (let dir = path.dirname(childPath); dir.startsWith(root); dir = path.dirname(dir)) await fsp.rmdir(dir);
  } catch {
    // The folder isn't empty, or no longer exists.
  }
}

const isLink = (file: string): Promise<boolean> =>
  fsp.lstat(file).then(
    (stats) => stats.isSymbolicLink(),
    () => false,
  );

const exists = (file: string): Promise<boolean> =>
  fsp.lstat(file).then(
    () => true,
    () => false,
  );
