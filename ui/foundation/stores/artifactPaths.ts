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

/** Whether a file that a tool call has named is no longer in the session's folder. */
function isAnyGone([first, ...others]: readonly ArtifactSummary[], sessionPaths: readonly string[]): boolean {
  if (!first) return false;
  const folder = normalizeArtifactPath(first.path).slice(0, -first.name.length);
  const present = new Set([first, ...others].map(({ path }) => normalizeArtifactPath(path)));
  return sessionPaths.some((known) => known.startsWith(folder) && !present.has(known));
}

/**
 * If the tool calls name none of the artifacts, all previewable ones are returned, because a command may have written
 * them. The same applies if a named one is gone, because a command may have renamed it.
 */
export function filterSessionArtifacts(
  artifacts: readonly ArtifactSummary[],
  sessionPaths: readonly string[],
): ArtifactSummary[] {
  const all = artifacts.filter(({ path }) => isPickerArtifact(path));
  const named = all.filter(({ path }) => sessionPaths.some((known) => artifactMatchesSessionPath(path, known)));
  return named.length > 0 && !isAnyGone(artifacts, sessionPaths) ? named : all;
}
