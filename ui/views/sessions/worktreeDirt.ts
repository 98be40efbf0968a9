// Finds out what would be lost if the worktrees of some sessions were deleted, and words the warning.
import { useQuery } from '@tanstack/react-query';
import type { WorktreeDirt } from '@/shared/types/git';
import type { SessionMeta } from '@/shared/types/session';
import { counted } from '@/shared/utils/plural';
import { ipc } from '@/ui/foundation/ipc';

/** The most sessions that one request may contain. */
const MAX_CHECKED_SESSIONS = 500;

const NO_DIRT: readonly WorktreeDirt[] = [];

/** Used if a worktree can't be checked. It may contain unsaved work. */
const unknownDirt = (sessionId: string): WorktreeDirt => ({
  sessionId,
  dirtyFiles: 0,
  unpushedCommits: 0,
  hasUpstream: false,
});

async function preflightDirtyWorktrees(sessionIds: readonly string[]): Promise<WorktreeDirt[]> {
  const found: WorktreeDirt[] = [];
  for (let start = 0; start < sessionIds.length; start += MAX_CHECKED_SESSIONS) {
    const ids = sessionIds.slice(start, start + MAX_CHECKED_SESSIONS);
    found.push(...(await ipc.checkDirtyWorktrees(ids).catch(() => ids.map(unknownDirt))));
  }
  return found;
}

/** Checks the worktrees again each time a component mounts. The result omits clean worktrees. */
export function useWorktreeDirt(sessions: readonly SessionMeta[]) {
  const ids = sessions.filter(({ isWorktree, cwd }) => isWorktree && cwd).map(({ id }) => id);
  const { data = NO_DIRT, isFetching } = useQuery({
    queryKey: ['worktreeDirt', ids],
    queryFn: () => preflightDirtyWorktrees(ids),
    enabled: ids.length > 0,
    gcTime: 0,
  });
  return { dirt: data, isChecking: isFetching };
}

const loss = (count: number, noun: string): string | false => count > 0 && counted(count, noun);

/** Returns undefined if nothing would be lost. `deleted` is what the user is about to delete. */
export function worktreeWarning(
  dirt: readonly WorktreeDirt[],
  deleted = dirt.length === 1 ? 'this worktree' : 'these worktrees',
): string | undefined {
  if (dirt.length === 0) return undefined;
  const sum = (field: 'dirtyFiles' | 'unpushedCommits') => dirt.reduce((total, each) => total + each[field], 0);
  const losses = [
    loss(sum('dirtyFiles'), 'uncommitted file'),
    loss(sum('unpushedCommits'), 'unpushed commit'),
    // For example, git can't read the worktrees of a repository that was moved.
    dirt.some(({ hasUpstream }) => !hasUpstream) && 'any work that could not be counted',
  ];
  return `Deleting ${deleted} will destroy ${losses.filter(Boolean).join(', ')}.`;
}
