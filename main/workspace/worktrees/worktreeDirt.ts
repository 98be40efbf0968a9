// Finds out what would be lost if a worktree were deleted.
import type { WorktreeDirt } from '@/shared/types/git';
import { ask } from '../git/askGit';
import { parsePorcelain } from '../git/gitOutput';
import type { GitService } from '../git/gitService';
import { isMissing } from '../git/repoInfo';

/**
 * A worktree has its own repository for each submodule, and all branches and stashes of that are lost with it. The
 * commit that was checked out first came from the remote, even if none of the fetched branches contains it.
 */
const COUNT_COMMITS = `
  first=$(git log -g --format='%H %gs' | sed -n 's/ checkout: .*//p' | tail -n 1)
  git rev-list --count --all --not --remotes --tags $first || :`;

/**
 * Returns null if git can't count them. For example, it refuses if a repository that the agent has created was committed
 * without making it a submodule.
 */
async function commitsInSubmodules(cwd: string): Promise<number | null> {
  const counts = await ask(cwd, 'submodule', '--quiet', 'foreach', '--recursive', COUNT_COMMITS);
  return counts === null ? null : counts.split('\n').reduce((sum, count) => sum + Number(count), 0);
}

/**
 * Returns null if nothing would be lost, or if the worktree's folder is gone. A worktree that git can't read counts as a
 * loss, for example because its repository has moved. So does a repository that the agent has created in its place,
 * because its branches are in the same folder.
 */
export async function inspectWorktree(
  gitService: Pick<GitService, 'unpushedInfo'>,
  cwd: string,
): Promise<Omit<WorktreeDirt, 'sessionId'> | null> {
  if (await isMissing(cwd)) return null;
  const [folder, status, { ahead, hasUpstream }, inSubmodules] = await Promise.all([
    ask(cwd, 'rev-parse', '--show-prefix', '--git-dir'),
    ask(cwd, 'status', '--porcelain=v1', '-z', '--untracked-files=all', '--ignore-submodules=none'),
    gitService.unpushedInfo(cwd),
    commitsInSubmodules(cwd),
  ]);
  // If the worktree's `.git` file is gone, git reports on a repository that contains the folder instead.
  const isReadable = folder?.startsWith('\n') && folder !== '\n.git\n' && status !== null;
  if (!isReadable) return { dirtyFiles: 0, unpushedCommits: 0, hasUpstream: false };
  const dirtyFiles = parsePorcelain(status, '').length;
  const unpushedCommits = ahead + (inSubmodules ?? 0);
  const isCounted = hasUpstream && inSubmodules !== null;
  return dirtyFiles || unpushedCommits || !isCounted ? { dirtyFiles, unpushedCommits, hasUpstream: isCounted } : null;
}
