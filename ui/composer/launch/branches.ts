// The branches from which a new code session can start, and explanations of what each choice does.
import { useQuery } from '@tanstack/react-query';
import type { BranchDrift, BranchesInfo, RepoInfo } from '@/shared/types/git';
import { CHECKED_OUT, parseRemoteRef, worktreeStart } from '@/shared/utils/gitRefs';
import { REPO_POLL_INTERVAL_MS, repoInfoQuery } from '@/ui/components/workspace/gitQueries';
import { gitKeys } from '@/ui/components/workspace/queryKeys';
import { useRepoWatcher } from '@/ui/components/workspace/useRepoWatcher';
import { ipc } from '@/ui/foundation/ipc';
import type { SearchableOption } from '@/ui/foundation/kit/SearchableSelect';
import { queryClient } from '@/ui/foundation/queryClient';

/** `id` is the name of a local branch or of a remote one. */
export interface BranchOption extends SearchableOption {
  /** No local branch stands for it. */
  isRemoteOnly: boolean;
  /** The ref that a worktree starts from. */
  start: string;
  drift?: BranchDrift;
}

/** Leaves out the remote branches that a local one stands for. */
export function buildBranchLists(reply: BranchesInfo) {
  const drifts = new Map(Object.entries(reply.driftByBranch));
  const locals = reply.branches.map((name) => ({
    id: name,
    label: name,
    isRemoteOnly: false,
    start: worktreeStart(reply, name),
    drift: drifts.get(name),
  }));
  const starts = new Set(locals.map(({ start }) => start));
  const remotes = reply.remoteBranches
    .filter((name) => !starts.has(name))
    .map((name) => ({ id: name, label: name, isRemoteOnly: true, start: name }));
  const options: BranchOption[] = [...locals, ...remotes];
  return { options, current: reply.current || CHECKED_OUT };
}

const ownWorktree = (start: string): string =>
  `Starts from ${start}. A worktree is created at that commit; your project folder stays untouched.`;

/** A remote session fetches the branch from origin, and always gets a worktree in its workspace. */
export function buildRemoteMechanicsMessage(baseRef: string): string {
  if (baseRef === CHECKED_OUT) return ownWorktree("origin's default branch, fetched fresh");
  const isOnOrigin = parseRemoteRef(baseRef)?.remote === 'origin';
  return ownWorktree(`${isOnOrigin ? baseRef : `origin/${baseRef}`}, fetched fresh`);
}

/** Explains what the chosen branch means for the user's own folder. */
export function buildMechanicsMessage(options: readonly BranchOption[], baseRef: string, isWorktree: boolean): string {
  if (baseRef === CHECKED_OUT && isWorktree)
    return ownWorktree('the commit that is checked out in your project folder');
  if (baseRef === CHECKED_OUT) return 'The session runs on whatever is currently checked out in your project folder.';
  const option = options.find(({ id }) => id === baseRef);
  const remoteBranch = option?.isRemoteOnly === false ? undefined : parseRemoteRef(baseRef)?.branch;
  if (isWorktree) {
    const start = option?.start ?? baseRef;
    return ownWorktree(remoteBranch || start !== baseRef ? `${start}, fetched fresh` : `your local ${baseRef}`);
  }
  const local = remoteBranch ?? baseRef;
  return remoteBranch && !options.some(({ id }) => id === local)
    ? `A local ${local} branch is created from ${baseRef} and checked out in your project folder.`
    : `${local} is checked out in your project folder, and fast-forwarded to the latest remote version when cleanly possible. Unpushed local commits are kept.`;
}

function useGitAnswer(cwd: string | undefined): RepoInfo | undefined {
  const { data, isError } = useQuery(
    {
      ...repoInfoQuery(cwd),
      enabled: cwd !== undefined,
      refetchInterval: ({ state }) => !state.data?.isRepo && REPO_POLL_INTERVAL_MS,
    },
    queryClient,
  );
  return isError ? undefined : data;
}

/** Also undefined while it isn't known yet whether there is a repository. */
export function useRepoInfo(cwd: string | undefined): RepoInfo | undefined {
  const info = useGitAnswer(cwd);
  return info?.isRepo ? info : undefined;
}

/** Why a local session gets no worktree, although the folder is in a repository. */
export function useRepoProblem(cwd: string | undefined): string | undefined {
  const info = useGitAnswer(cwd);
  return info?.worktreeProblem ?? info?.problem;
}

const NO_OPTIONS: readonly BranchOption[] = [];

export interface GitStart {
  repoPath: string;
  /** The folder's path within the repository. In a worktree, a session works at the repository's top. */
  prefix: string;
  options: readonly BranchOption[];
  baseRef: string;
}

/** Undefined for a folder without a repository, and for a repository without commits. */
export function useGitStart(folderPath: string | undefined, chosenBranch: string | undefined): GitStart | undefined {
  const repo = useRepoInfo(folderPath);
  const repoPath = repo && folderPath;
  useRepoWatcher(repoPath, { repoState: true });
  const { data } = useQuery(
    {
      queryKey: gitKeys.branches(repoPath),
      queryFn: async () => buildBranchLists(await ipc.gitBranches(repoPath!)),
      enabled: repoPath !== undefined,
    },
    queryClient,
  );
  if (!repo || repo.isEmpty || !repoPath) return undefined;
  // If the user hasn't chosen a branch, this follows what is checked out.
  const baseRef = chosenBranch ?? data?.current ?? CHECKED_OUT;
  return { repoPath, prefix: repo.prefix, options: data?.options ?? NO_OPTIONS, baseRef };
}
