// Which files have changed, as both the Changes tab and the list beside it show them.
import { useMemo } from 'react';
import type { FileDiffModel } from '@/ui/components/diff/lineDiff';
import { untrackedPaths, useGitDiff, useGitStatus, useUntrackedLineCounts } from '@/ui/components/workspace/gitQueries';
import type { ChangeScope } from '@/ui/foundation/panel/explorerStore';
import { isFolder } from './ChangesFileLabel';

const CUT_DIFF = 'The diff is too large: some changed files are not listed.';

/** Git's diff does not name a file that it does not know yet. A count of null stands for a binary file. */
export const synthesizeUntrackedModel = (path: string, lineCount: number | null | undefined): FileDiffModel => ({
  path,
  additions: lineCount ?? 0,
  deletions: 0,
  lines: [],
  ...(isFolder(path) && { notes: ['Another git repository'] }),
  ...(lineCount === null && { binary: true }),
});

/** Only such a file has counted lines and none to show. */
export const isUntrackedModel = ({ lines, additions }: FileDiffModel): boolean => lines.length === 0 && additions > 0;

/** A component that shows them is mounted anew for another folder: what is known of the last one would stand in here. */
export function useChangesFiles(cwd: string, scope: ChangeScope, active: boolean) {
  const { files, isRepo, branch, isDetached, loading: isStatusLoading } = useGitStatus(cwd, active);
  const { diff, diffScope, isCut, failure, loading: isDiffLoading } = useGitDiff(cwd, scope, undefined, active);
  const untracked = useMemo(() => untrackedPaths(files), [files]);
  const { counts } = useUntrackedLineCounts(cwd, untracked, active);

  // Apart from the rest, so that these rows are not drawn again whenever a tracked file changes.
  const untrackedFiles = useMemo(
    () => untracked.map((path) => synthesizeUntrackedModel(path, counts[path])),
    [untracked, counts],
  );
  const fileTree = useMemo(() => {
    if (diffScope !== 'uncommitted') return diff;
    const listed = new Set(diff.map(({ path }) => path));
    return [...diff, ...untrackedFiles.filter(({ path }) => !listed.has(path))];
  }, [diffScope, diff, untrackedFiles]);

  return {
    fileTree,
    /** The scope that the files are of: that of the last answer, until the one that was asked for has come. */
    listedScope: diffScope,
    /** Why files may be missing in the list. */
    gap: failure === undefined ? isCut && CUT_DIFF : `Git could not compare the files: ${failure}`,
    isRepo,
    branch,
    isDetached,
    loading: isStatusLoading || isDiffLoading,
  };
}
