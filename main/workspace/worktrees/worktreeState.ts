// What stands at the place of a worktree.
import fs from 'node:fs/promises';
import path from 'node:path';
import { isEnoent } from '@/main/core/errors';
import { ask, findGitDir } from '../git/askGit';

/** True for a complete checkout whose top is this folder: one inside another repository is none. */
export async function worktreeExists(worktreePath: string): Promise<boolean> {
  if (await isUnfinished(worktreePath)) return false;
  const answer = await ask(worktreePath, 'rev-parse', '--show-cdup', 'HEAD');
  return answer?.startsWith('\n') ?? false;
}

/** True for whatever must not be replaced, such as a worktree whose repository was moved. */
export async function holdsFiles(worktreePath: string): Promise<boolean> {
  if (await isUnfinished(worktreePath)) return false;
  try {
    return (await fs.readdir(worktreePath)).length > 0;
  } catch (error) {
    return !isEnoent(error);
  }
}

/** Git was killed before it had written all files, and nobody has worked there: the index comes last. */
async function isUnfinished(worktreePath: string): Promise<boolean> {
  const { gitDir = '' } = (await findGitDir(worktreePath)) ?? {};
  if (path.basename(path.dirname(gitDir)) !== 'worktrees') return false;
  return fs.access(path.join(gitDir, 'index')).then(() => false, isEnoent);
}
