// Finds the commit that a worktree starts from. A remote branch is fetched first, so that sessions don't start from an
// outdated state.
import { errorMessage } from '@/main/core/errors';
import { parseRemoteRef } from '@/shared/utils/gitRefs';
import type { GitService } from '../git/gitService';
import { FETCH, PROGRESS_END, runGit, runGitStrict } from '../git/runGit';

const FETCH_TIMEOUT_MS = 30_000;

export interface BaseCommitOptions {
  gitService: Pick<GitService, 'isRemoteTrackingRef'>;
  fetchTimeoutMs?: number;
}

class WorktreeRefError extends Error {
  override readonly name = 'WorktreeRefError';

  constructor(
    readonly repoPath: string,
    readonly baseRef: string,
    message: string,
  ) {
    super(message);
  }
}

class WorktreeFetchError extends Error {
  override readonly name = 'WorktreeFetchError';

  constructor(
    readonly repoPath: string,
    readonly baseRef: string,
    cause: Error,
  ) {
    super(`failed to fetch ${baseRef} (to start without it, disable the worktree toggle): ${cause.message}`, { cause });
  }
}

/** Throws if the ref doesn't name a commit, or if its remote doesn't respond. */
export async function findBaseCommit(repoPath: string, baseRef: string, options: BaseCommitOptions): Promise<string> {
  const { gitService, fetchTimeoutMs = FETCH_TIMEOUT_MS } = options;
  const remoteRef = parseRemoteRef(baseRef);
  const fetchAndResolve = async () => {
    await fetchBaseRef(repoPath, baseRef, fetchTimeoutMs);
    return resolveBaseCommit(repoPath, baseRef);
  };
  const isTracked = remoteRef !== null && (await gitService.isRemoteTrackingRef(repoPath, baseRef));
  let commit = isTracked ? await fetchAndResolve() : await resolveBaseCommit(repoPath, baseRef);
  if (!commit && remoteRef && !isTracked && (await remoteExists(repoPath, remoteRef.remote))) {
    commit = await fetchAndResolve();
  }
  if (commit) return commit;
  const head = await runGit(repoPath, ['rev-parse', '--verify', '--quiet', 'HEAD']).catch(() => null);
  const message =
    head?.exitCode === 0
      ? `base ref "${baseRef}" was not found locally or on its remote`
      : 'repository has no commits yet — create an initial commit, or disable the worktree toggle';
  throw new WorktreeRefError(repoPath, baseRef, message);
}

/** Returns an empty text if the ref doesn't name a commit. */
async function resolveBaseCommit(repoPath: string, baseRef: string): Promise<string> {
  // Git would treat such a ref as an option.
  if (baseRef.startsWith('-')) return '';
  return (await runGitStrict(repoPath, ['rev-parse', '--verify', `${baseRef}^{commit}`]).catch(() => '')).trim();
}

async function remoteExists(repoPath: string, remote: string): Promise<boolean> {
  const { stdout, exitCode } = await runGit(repoPath, ['remote']);
  return exitCode === 0 && stdout.split('\n').some((name) => name.trim() === remote);
}

/**
 * Names the target reference explicitly, because the remote's own settings may not contain it. If the user has turned on
 * `fetch.prune`, git would delete a target whose source has a short name.
 */
async function fetchBaseRef(repoPath: string, baseRef: string, timeoutMs: number): Promise<void> {
  const { remote = '', branch = '' } = parseRemoteRef(baseRef) ?? {};
  const fail = (detail: string) => new WorktreeFetchError(repoPath, baseRef, new Error(detail));
  const target = `refs/remotes/${remote}/${branch}`;
  const fetchFrom = (source: string) => {
    const args = [...FETCH, '--no-prune', remote, `+${source}:${target}`];
    return runGit(repoPath, args, { timeoutMs }).catch((error) => {
      throw fail(errorMessage(error));
    });
  };
  // With a short name, git would prefer a tag to the branch.
  const fullName = `refs/heads/${branch}`;
  let { exitCode, stderr } = await fetchFrom(fullName);
  // Another session or the user's editor may have fetched the branch meanwhile. Then git refuses to update it.
  if (exitCode !== 0 && stderr.includes(target)) ({ exitCode, stderr } = await fetchFrom(fullName));
  if (exitCode === 0) return;
  // If the remote has no such branch, git's message names it, in any language.
  if (!stderr.includes(fullName)) throw fail(stderr.split(PROGRESS_END).at(-1)!.trim() || `exit ${exitCode}`);
  // It may be a tag or a pull request. If this fails too, the branch was probably deleted there after its merge, and the
  // session starts from what is known here. Through the local "origin/HEAD", git would overwrite the branch that it
  // refers to.
  if (branch !== 'HEAD') await fetchFrom(branch);
}
