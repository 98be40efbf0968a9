// Selects the artifacts of a design session that the user can choose: those that the session's own tool calls have
// touched. Tool calls name the same file in different ways, so paths are compared loosely.
import { type ArtifactSummary, getArtifactKind } from '@/shared/types/artifacts';
import { fileBaseName } from '@/shared/utils/filePaths';

/** Stylesheets are artifacts too, but can't be previewed. */
export const isPickerArtifact = (path: string): boolean => ['html', 'md'].includes(getArtifactKind(path) ?? '');

export const normalizeArtifactPath = (path: string): string => path.replaceAll('\\', '/').replace(/\/+$/, '');

function artifactMatchesSessionPath(artifactPath: string, sessionPath: string): boolean {
  const path = normalizeArtifactPath(artifactPath);
  return (
    path === sessionPath ||
    path.endsWith(`/${sessionPath}`) ||
    sessionPath.endsWith(`/${path}`) ||
    fileBaseName(path) === fileBaseName(sessionPath)
  );
}

const folderOf = (path: string): string => path.slice(0, path.lastIndexOf('/') + 1);

/**
 * If the tool calls name none of the artifacts, all previewable ones are returned, because a command may have written
 * them. If one that a tool call has read or written is gone, a command may have renamed it, so the others in its folder
 * are included.
 */
export function filterSessionArtifacts(
  artifacts: readonly ArtifactSummary[],
  sessionPaths: readonly string[],
  accessedPaths: readonly string[],
): ArtifactSummary[] {
  const all = artifacts.filter(({ path }) => isPickerArtifact(path));
  const isGone = (known: string) => !artifacts.some(({ path }) => artifactMatchesSessionPath(path, known));
  const incomplete = new Set(accessedPaths.filter(isGone).map(folderOf));
  const offered = all.filter(
    ({ path }) =>
      incomplete.has(folderOf(normalizeArtifactPath(path))) ||
      sessionPaths.some((known) => artifactMatchesSessionPath(path, known)),
  );
  return offered.length > 0 ? offered : all;
}
