// Determines the changed files, for the Changes tab and the list beside it.
import { useMemo } from 'react';
import type { GitFileStatus, UntrackedLineCounts } from '@/shared/types/git';
import type { FileDiffModel } from '@/ui/components/diff/lineDiff';
import { untrackedPaths, useGitDiff, useGitStatus, useUntrackedLineCounts } from '@/ui/components/workspace/gitQueries';
import type { ChangeScope } from '@/ui/foundation/panel/explorerStore';
import { isFolder } from './ChangesFileLabel';

const CUT_DIFF = 'The diff is too large, so some changed files are not listed.';

/** Git's diff doesn't contain untracked files, so this creates their entries. A count of null means a binary file. */
export const synthesizeUntrackedModel = (path: string, lineCount: number | null | undefined): FileDiffModel => ({
  path,
  additions: lineCount ?? 0,
  deletions: 0,
  lines: [],
  isIncomplete: true,
  ...(isFolder(path) && { notes: ['Another git repository'] }),
  ...(lineCount === null && { binary: true }),
});

/** Only an untracked file has a number of lines but no lines to show. */
export const isUntrackedModel = ({ lines, additions }: FileDiffModel): boolean => lines.length === 0 && additions > 0;

/** Git's words for the conflicts of a merge, by the letters of the file's status. */
const CONFLICTS: Partial<Record<string, string>> = {
  DD: 'both deleted',
  AU: 'added by us',
  UD: 'deleted by them',
  UA: 'added by them',
  DU: 'deleted by us',
  AA: 'both added',
  UU: 'both modified',
};

const statusLetters = ({ index, working }: GitFileStatus): string => index + working;

/** Such a file has no version of ours, so it is compared with nothing, like an untracked one. */
const isOnlyTheirs = (entry: GitFileStatus): boolean => ['UA', 'DU'].includes(statusLetters(entry));

/** The files in conflict. Git's diff contains only those whose version in the folder differs from ours. */
function conflictModels(files: readonly GitFileStatus[], counts: UntrackedLineCounts): FileDiffModel[] {
  return files.flatMap((entry) => {
    const conflict = CONFLICTS[statusLetters(entry)];
    if (!conflict) return [];
    const { path } = entry;
    const model = isOnlyTheirs(entry)
      ? synthesizeUntrackedModel(path, counts[path])
      : { path, additions: 0, deletions: 0, lines: [] };
    return [{ ...model, notes: [`Merge conflict: ${conflict}`] }];
  });
}

/**
 * The component that uses this needs a new key for another folder. Otherwise it would show the previous folder's data
 * first.
 */
export function useChangesFiles(cwd: string, scope: ChangeScope, active: boolean, baseRef: string) {
  const { files, isRepo, problem, branch, isDetached, loading: isStatusLoading } = useGitStatus(cwd, active);
  const gitDiff = useGitDiff(cwd, scope, undefined, active, baseRef);
  const { diff, diffScope, isCut, failure, loading: isDiffLoading } = gitDiff;
  const untracked = useMemo(() => untrackedPaths(files), [files]);
  const uncompared = useMemo(
    () => [...files.filter(isOnlyTheirs).map(({ path }) => path), ...untracked],
    [files, untracked],
  );
  const { counts } = useUntrackedLineCounts(cwd, uncompared, active);

  // Memoised separately, so that these rows aren't rendered again whenever a tracked file changes.
  const unlisted = useMemo(
    () => [...conflictModels(files, counts), ...untracked.map((path) => synthesizeUntrackedModel(path, counts[path]))],
    [files, untracked, counts],
  );
  const fileTree = useMemo(() => {
    // Without the diff, the untracked files would look like all changes.
    if (diffScope !== 'uncommitted' || isDiffLoading) return diff;
    const others = new Map(unlisted.map((file) => [file.path, file]));
    const compared = diff.map((file) => {
      const conflict = others.get(file.path)?.notes;
      others.delete(file.path);
      return conflict ? { ...file, notes: [...conflict, ...(file.notes ?? [])] } : file;
    });
    return [...compared, ...others.values()];
  }, [diffScope, isDiffLoading, diff, unlisted]);

  return {
    fileTree,
    /** The scope of the files. Until the requested scope has been read, this is the previous one. */
    listedScope: diffScope,
    /** Why files may be missing in the list. */
    gap: failure === undefined ? isCut && CUT_DIFF : `Git could not compare the files: ${failure}`,
    isRepo,
    problem,
    branch,
    isDetached,
    // If the previous scope is empty, its list would say that nothing has changed in this one either.
    loading: isStatusLoading || isDiffLoading || (diffScope !== scope && fileTree.length === 0),
  };
}
