// Removes a worktree. It may contain many links to the user's own checkout, so links are never followed, and nothing
// outside the folder of all worktrees is touched.
import fsp from 'node:fs/promises';
import path from 'node:path';
import { createLogger } from '@/main/core/logging';
import { removeFolder } from '@/main/core/removeFolder';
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
  if (!(await isLink(worktreePath))) await unregister();
  if (await exists(worktreePath)) {
    await removeFolder(worktreePath).then(unregister, (error) => log.warn('worktree not removed', error));
  }
  await pruneEmptyParents(worktreePath, worktreesRoot);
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
