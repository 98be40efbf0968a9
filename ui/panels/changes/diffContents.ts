// Determines which two versions of a changed file are compared.
import { useMemo } from 'react';
import { MAX_TEXT_SIZE } from '@/shared/types/files';
import { markRelative } from '@/shared/utils/filePaths';
import { applyFileDiff, type FileDiffModel } from '@/ui/components/diff/lineDiff';
import { type FileReadState, useReadFile } from '@/ui/components/workspace/fileQueries';
import { useGitMergeBase, useGitShowFile } from '@/ui/components/workspace/gitQueries';
import type { ChangeScope } from '@/ui/foundation/panel/explorerStore';
import { isUntrackedModel } from './changedFiles';

interface DiffContents {
  /** Null until the text is known. */
  original: string | null;
  modified: string | null;
  /** Set if the file in the folder is needed, but can't be shown. */
  unavailable?: { size?: number };
}

/** The path for reading the file in the folder; null for a binary file. */
export const workingTreeReadTarget = ({ binary, path }: FileDiffModel): string | null =>
  binary ? null : markRelative(path);

/** Git has no text of a submodule. Its diff contains only a line for each of the two commits. */
const isSubmodule = ({ lines }: FileDiffModel): boolean =>
  lines.length > 0 && lines.every(({ code }) => /^Subproject commit [\da-f]{40}/.test(code));

const textOf = (lines: FileDiffModel['lines'], side: 'add' | 'del'): string =>
  lines.flatMap(({ type, code }) => (type === side ? `${code}\n` : [])).join('');

/**
 * Only reads the versions that the comparison needs, and nothing while `enabled` is false. `baseRef` is the session's
 * base.
 */
export function useDiffContents(
  cwd: string,
  entry: FileDiffModel,
  scope: ChangeScope,
  enabled: boolean,
  baseRef: string,
): DiffContents {
  const { path, oldPath = path, lines, isIncomplete } = entry;
  const isUncommitted = scope === 'uncommitted';
  const isBranch = scope === 'branch';
  const isUntracked = isUntrackedModel(entry);

  const file = useReadFile(cwd, isUncommitted ? workingTreeReadTarget(entry) : null, enabled);
  const indexPath = isUncommitted ? oldPath : path;
  const index = useGitShowFile(cwd, '', isBranch || isUntracked ? null : indexPath, enabled).content;
  const head = useGitShowFile(cwd, 'HEAD', isUncommitted ? null : isBranch ? path : oldPath, enabled).content;
  const { mergeBase } = useGitMergeBase(isBranch ? cwd : null, baseRef);
  const base = useGitShowFile(cwd, mergeBase ?? '', mergeBase && oldPath, enabled).content;
  // Git compares files as it would store them. After a filter, that can be very different from the file in the folder.
  // So the new text is the version in the index with git's changes.
  const stored = useMemo(
    () => (isUncommitted && !isIncomplete && index !== null ? applyFileDiff(index, lines) : null),
    [isUncommitted, isIncomplete, index, lines],
  );

  if (isSubmodule(entry)) return { original: textOf(lines, 'del'), modified: textOf(lines, 'add') };
  if (isBranch) return { original: base, modified: head };
  if (!isUncommitted) return { original: head, modified: index };
  const original = isUntracked ? '' : index;
  if (original === null) return { original, modified: null };
  if (stored !== null && stored.length <= MAX_TEXT_SIZE) return { original, modified: stored };
  return { original, ...readContents(entry, file, original) };
}

function readContents(
  { binary }: FileDiffModel,
  { content, linkTarget, truncated, size, failed }: FileReadState,
  original: string,
): Omit<DiffContents, 'original'> {
  if (linkTarget !== undefined) return { modified: linkTarget };
  if (truncated && size > 0) return { modified: null, unavailable: { size } };
  // Only a deleted file may be missing. A new one can't be found if its name isn't valid UTF-8.
  const isLost = truncated && original === '';
  return { modified: content, ...((binary || failed || isLost) && { unavailable: {} }) };
}
