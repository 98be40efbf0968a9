// Takes a worktree away. It may be full of links into the user's own checkout, so nothing here follows a link, and
// nothing outside the folder of all worktrees is touched.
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

/** Never fails; what cannot be removed is logged. A worktree whose folder is gone is struck off git's list. */
export async function removeWorktree({ repoPath, worktreePath, worktreesRoot }: WorktreePlace): Promise<void> {
  const parent = path.dirname(worktreePath);
  if (path.dirname(parent) !== path.resolve(worktreesRoot) || (await isLink(parent))) return;
  const unregister = () =>
    // Said twice, it also removes one that git has locked, as it does until a new one is complete.
    runGit(repoPath, ['worktree', 'remove', '--force', '--force', worktreePath]).catch(() => {});

  // Git would follow a link and remove the worktree behind it.
  if (!(await isLink(worktreePath))) await unregister();
  if (await exists(worktreePath)) {
    await fsp
      .rm(worktreePath, { recursive: true, force: true, maxRetries: 3 })
      .then(unregister, (error) => log.warn('worktree not removed', error));
  }
  await pruneEmptyParents(worktreePath, worktreesRoot);
}

/** Removes the empty folders between the path and the root, which stays. */
async function pruneEmptyParents(childPath: string, worktreesRoot: string): Promise<void> {
  const root = path.resolve(worktreesRoot) + path.sep;
  try {
    for (let dir = path.dirname(childPath); dir.startsWith(root); dir = path.dirname(dir)) await fsp.rmdir(dir);
  } catch {
    // It is not empty, or gone.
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
