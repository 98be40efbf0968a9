// Checks what exists at the path of a worktree.
import fs from 'node:fs/promises';
import path from 'node:path';
import { isEnoent } from '@/main/core/errors';
import { ask, findGitDir } from '../git/askGit';

/** Returns true for a complete checkout whose top is this folder, but not for a folder inside another repository. */
export async function worktreeExists(worktreePath: string): Promise<boolean> {
  if (await isUnfinished(worktreePath)) return false;
  const answer = await ask(worktreePath, 'rev-parse', '--show-cdup', 'HEAD');
  return answer?.startsWith('\n') ?? false;
}

/**
 * Returns true if the folder contains anything that must not be replaced, such as a worktree whose repository was
 * moved.
 */
export async function containsFiles(worktreePath: string): Promise<boolean> {
  if (await isUnfinished(worktreePath)) return false;
  try {
    return (await fs.readdir(worktreePath)).length > 0;
  } catch (error) {
    return !isEnoent(error);
  }
}

/** True if git was killed before it had written all files. It writes the index last, so nobody has worked there yet. */
async function isUnfinished(worktreePath: string): Promise<boolean> {
  const git = await findGitDir(worktreePath);
  if (!git?.isTop || path.basename(path.dirname(git.gitDir)) !== 'worktrees') return false;
  return fs.access(path.join(git.gitDir, 'index')).then(() => false, isEnoent);
}
