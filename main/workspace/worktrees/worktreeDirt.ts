// Finds out what would be lost if a worktree were deleted.
import type { WorktreeDirt } from '@/shared/types/git';
import { ask } from '../git/askGit';
import { parsePorcelain } from '../git/gitOutput';
import type { GitService } from '../git/gitService';
import { isMissing } from '../git/repoInfo';

/**
 * Returns null if nothing would be lost, or if the worktree's folder is gone. A branch without an upstream always counts
 * as a loss, because git can't tell what has been pushed. So does a worktree that git can't read, for example because
 * its repository has moved.
 */
export async function inspectWorktree(
  gitService: Pick<GitService, 'unpushedInfo'>,
  cwd: string,
): Promise<Omit<WorktreeDirt, 'sessionId'> | null> {
  if (await isMissing(cwd)) return null;
  const [folder, status, { ahead: unpushedCommits, hasUpstream }] = await Promise.all([
    ask(cwd, 'rev-parse', '--show-prefix'),
    ask(cwd, 'status', '--porcelain=v1', '-z', '--untracked-files=all'),
    gitService.unpushedInfo(cwd),
  ]);
  // If the worktree's `.git` file is gone, git reports on a repository that contains the folder instead.
  const isReadable = folder === '\n' && status !== null;
  if (!isReadable) return { dirtyFiles: 0, unpushedCommits: 0, hasUpstream: false };
  const dirtyFiles = parsePorcelain(status, '').length;
  return dirtyFiles || unpushedCommits || !hasUpstream ? { dirtyFiles, unpushedCommits, hasUpstream } : null;
}
