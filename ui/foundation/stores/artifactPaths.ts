// Which artifacts of a design session are offered to the user: those that its own tool calls have touched. Tool calls
// name a file in many ways, so that the comparison is a loose one.
import { type ArtifactSummary, getArtifactKind } from '@/shared/types/artifacts';
import { fileBaseName } from '@/shared/utils/filePaths';

/** Stylesheets are artifacts too, but nothing to look at. */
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

/** All that can be looked at, as long as no tool call has named any. The paths are normalized. */
export const filterSessionArtifacts = (
  artifacts: readonly ArtifactSummary[],
  sessionPaths: readonly string[],
): ArtifactSummary[] =>
  artifacts.filter(
    ({ path }) =>
      isPickerArtifact(path) &&
      (sessionPaths.length === 0 || sessionPaths.some((sessionPath) => artifactMatchesSessionPath(path, sessionPath))),
  );
