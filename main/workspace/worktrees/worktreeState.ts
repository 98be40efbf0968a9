// What stands at the place of a worktree.
import fs from 'node:fs';
import path from 'node:path';
import { ask } from '../git/askGit';
import { resolveGitDir } from '../watch/gitDir';

/** True for a complete checkout whose top is this folder: one inside another repository is none. */
export async function worktreeExists(worktreePath: string): Promise<boolean> {
  if (isUnfinished(worktreePath)) return false;
  const answer = await ask(worktreePath, 'rev-parse', '--show-cdup', 'HEAD');
  return answer?.startsWith('\n') ?? false;
}

/** True for whatever must not be replaced, such as a worktree whose repository was moved. */
export function holdsFiles(worktreePath: string): boolean {
  if (isUnfinished(worktreePath)) return false;
  try {
    return fs.readdirSync(worktreePath).length > 0;
  } catch {
    return fs.existsSync(worktreePath);
  }
}

/** Git was killed before it had written all files, and nobody has worked there: the index comes last. */
function isUnfinished(worktreePath: string): boolean {
  const gitDir = resolveGitDir(worktreePath)?.gitDir;
  const isLinked = gitDir !== undefined && path.basename(path.dirname(gitDir)) === 'worktrees';
  return isLinked && !fs.existsSync(path.join(gitDir, 'index'));
}
