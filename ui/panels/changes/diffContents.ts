// Determines which two versions of a changed file are compared.
import { markRelative } from '@/shared/utils/filePaths';
import type { FileDiffModel } from '@/ui/components/diff/lineDiff';
import { useReadFile } from '@/ui/components/workspace/fileQueries';
import { useGitMergeBase, useGitShowFile } from '@/ui/components/workspace/gitQueries';
import type { ChangeScope } from '@/ui/foundation/panel/explorerStore';
import { isUntrackedModel } from './changedFiles';

interface DiffContents {
  /** Null until the text is known. */
  original: string | null;
  modified: string | null;
}

/** The path for reading the file in the folder; null for a binary file. */
export const workingTreeReadTarget = ({ binary, path }: FileDiffModel): string | null =>
  binary ? null : markRelative(path);

/** Only reads the versions that the comparison needs, and nothing while `enabled` is false. */
export function useDiffContents(cwd: string, entry: FileDiffModel, scope: ChangeScope, enabled: boolean): DiffContents {
  const { path, oldPath = path } = entry;
  const isUncommitted = scope === 'uncommitted';
  const isBranch = scope === 'branch';
  const isUntracked = isUntrackedModel(entry);

  const file = useReadFile(cwd, isUncommitted ? workingTreeReadTarget(entry) : null, enabled);
  const working = file.linkTarget ?? file.content;
  const indexPath = isUncommitted ? oldPath : path;
  const index = useGitShowFile(cwd, '', isBranch || isUntracked ? null : indexPath, enabled).content;
  const isStaged = isUncommitted && index !== null && index === working;
  const head = useGitShowFile(
    cwd,
    'HEAD',
    !isUncommitted || isStaged ? (isBranch ? path : oldPath) : null,
    enabled,
  ).content;
  const { mergeBase } = useGitMergeBase(isBranch ? cwd : null);
  const base = useGitShowFile(cwd, mergeBase ?? '', mergeBase && oldPath, enabled).content;

  if (isBranch) return { original: base, modified: head };
  if (!isUncommitted) return { original: head, modified: index };
  if (isUntracked) return { original: '', modified: working };
  return isStaged ? { original: head, modified: index } : { original: index, modified: working };
}
