// Hooks for the git state of a folder. Their results are cached while they are shown, and read again when the folder
// changes.
import { keepPreviousData, queryOptions, useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import {
  FALLBACK_MERGE_BASE,
  GIT_OUTPUT_CUT_MARK,
  type GitDiffScope,
  type GitFileStatus,
  MAX_UNTRACKED_PATHS,
  type RepoInfo,
  type UntrackedLineCounts,
} from '@/shared/types/git';
import { ipc } from '@/ui/foundation/ipc';
import type { FileDiffModel } from '../diff/lineDiff';
import { invalidateRepoCache } from './invalidateRepoCache';
import { gitKeys } from './queryKeys';
import { useReload } from './useReload';
import { useRepoWatcher } from './useRepoWatcher';

type Folder = string | null | undefined;

const NO_FILES: readonly GitFileStatus[] = [];
const NO_DIFF: readonly FileDiffModel[] = [];
const NO_COUNTS: UntrackedLineCounts = {};

/** For what no event reports: that a folder has become a repository, or that git can now open it. */
export const REPO_POLL_INTERVAL_MS = 3000;

export const repoInfoQuery = (cwd: Folder) =>
  queryOptions({
    queryKey: gitKeys.repoInfo(cwd),
    async queryFn({ client, queryKey }) {
      const last = client.getQueryData<RepoInfo>(queryKey);
      const info = await ipc.gitRepoInfo(cwd!);
      if (last && last.isRepo !== info.isRepo) invalidateRepoCache(client, cwd!);
      return info;
    },
    refetchInterval: ({ state }) => state.data?.problem !== undefined && REPO_POLL_INTERVAL_MS,
  });

export function useGitStatus(cwd: Folder, enabled = true) {
  const isRequested = !!cwd && enabled;
  const status = useQuery({
    queryKey: gitKeys.status(cwd),
    queryFn: () => ipc.gitStatus(cwd!),
    enabled: isRequested,
    placeholderData: keepPreviousData,
  });
  const info = useQuery({ ...repoInfoQuery(cwd), enabled: isRequested, placeholderData: keepPreviousData });
  const reload = useReload(gitKeys.status(cwd), gitKeys.repoInfo(cwd));

  const files = (cwd && !status.isError && status.data) || NO_FILES;
  const known = cwd && !info.isError && !info.isPlaceholderData ? info.data : undefined;
  const branch = known?.isRepo ? known.branch : null;
  const isRepo = known?.isRepo ?? null;
  const problem = known?.problem;
  // If the repository is deleted and created again, it needs a new watch.
  useRepoWatcher(cwd, { repoState: isRepo === true, files: true, active: enabled });
  const loading = !!cwd && (status.isPending || info.isPending);
  return useMemo(
    () => ({ files, isRepo, problem, branch, isDetached: branch === null ? null : branch === 'HEAD', loading, reload }),
    [files, isRepo, problem, branch, loading, reload],
  );
}

/** The files that git doesn't track yet. */
export const untrackedPaths = (entries: readonly GitFileStatus[]): string[] =>
  entries.filter(({ index, working }) => index === '?' && working === '?').map(({ path }) => path);

export interface GitDiff<Scope> {
  scope: Scope;
  raw: string;
  files: FileDiffModel[];
  /** Git's output was longer than the limit, so files are missing. */
  isCut: boolean;
}

/**
 * Reuses the last result if the text is the same, because parsing a long diff is slow and most changes in a folder
 * don't affect it.
 */
async function parseDiff<Scope>(scope: Scope, raw: string, last?: GitDiff<Scope>): Promise<GitDiff<Scope>> {
  if (raw === last?.raw) return last;
  if (!raw) return { scope, raw, files: [], isCut: false };
  const { parseUnifiedDiff } = await import('../diff/unifiedDiff');
  return { scope, raw, files: parseUnifiedDiff(raw), isCut: raw.endsWith(GIT_OUTPUT_CUT_MARK) };
}

/**
 * While a scope is being read for the first time, this returns the previous result. `diffScope` says which scope that
 * is. `baseRef` is the session's base.
 */
export function useGitDiff<Scope extends GitDiffScope>(
  cwd: Folder,
  scope: Scope,
  file?: string,
  enabled = true,
  baseRef?: string,
) {
  const key = gitKeys.diff(cwd, scope, file, baseRef);
  const { data, error, isPending } = useQuery({
    queryKey: key,
    queryFn: async ({ client }) =>
      parseDiff(scope, await ipc.gitDiff(scope, file, cwd!, baseRef), client.getQueryData<GitDiff<Scope>>(key)),
    enabled: !!cwd && enabled,
    placeholderData: keepPreviousData,
  });
  const reload = useReload(key);
  const known = cwd && !error ? data : undefined;
  const diff: readonly FileDiffModel[] = known?.files ?? NO_DIFF;
  const diffScope = known?.scope ?? scope;
  const isCut = known?.isCut ?? false;
  const loading = !!cwd && isPending;
  const failure = error?.message;
  return useMemo(
    () => ({ diff, diffScope, isCut, failure, loading, reload }),
    [diff, diffScope, isCut, failure, loading, reload],
  );
}

export function useUntrackedLineCounts(cwd: Folder, paths: readonly string[], enabled = true) {
  const requested = useMemo(() => paths.slice(0, MAX_UNTRACKED_PATHS), [paths]);
  const key = useMemo(() => gitKeys.untrackedLineCounts(cwd, requested), [cwd, requested]);
  const isRequested = !!cwd && requested.length > 0;
  const { data, isError } = useQuery({
    queryKey: key,
    queryFn: () => ipc.gitUntrackedLineCounts(cwd!, requested),
    enabled: isRequested && enabled,
    placeholderData: keepPreviousData,
  });
  const reload = useReload(key);
  const counts = (isRequested && !isError && data) || NO_COUNTS;
  return useMemo(() => ({ counts, reload }), [counts, reload]);
}

/** An empty ref means the index. While a version is being read, this never returns that of another file or ref. */
export function useGitShowFile(cwd: Folder, ref: string, filePath: string | null | undefined, enabled = true) {
  const key = gitKeys.showFile(cwd, ref, filePath ?? '');
  const isRequested = !!cwd && !!filePath;
  const { data, isError, isPending } = useQuery({
    queryKey: key,
    queryFn: () => ipc.gitShowFile(cwd!, ref, filePath!),
    enabled: isRequested && enabled,
  });
  const reload = useReload(key);
  const content = isRequested ? (isError ? '' : (data ?? null)) : null;
  const loading = isRequested && isPending;
  return useMemo(() => ({ content, loading, reload }), [content, loading, reload]);
}

export function useGitMergeBase(cwd: Folder, baseRef?: string) {
  const key = gitKeys.mergeBase(cwd, baseRef);
  const { data, isError, isPending } = useQuery({
    queryKey: key,
    queryFn: () => ipc.gitMergeBase(cwd!, baseRef),
    enabled: !!cwd,
  });
  const reload = useReload(key);
  const mergeBase = cwd ? (isError ? FALLBACK_MERGE_BASE : (data ?? null)) : null;
  const loading = !!cwd && isPending;
  return useMemo(() => ({ mergeBase, loading, reload }), [mergeBase, loading, reload]);
}

export function useGitCommitsAhead(cwd: Folder, baseRef: string | undefined, isRepo: boolean | null) {
  const ref = baseRef?.trim() ?? '';
  const isRequested = !!cwd && ref !== '' && isRepo === true;
  const { data, isError, isPending } = useQuery({
    queryKey: gitKeys.commitsAhead(cwd, ref),
    queryFn: () => ipc.gitCommitsAhead(cwd!, ref),
    enabled: isRequested,
  });
  const commitsAhead = isError ? 0 : (data ?? null);
  const loading = isRequested && isPending;
  return useMemo(() => ({ commitsAhead, loading }), [commitsAhead, loading]);
}
