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

/** All that can be looked at, as long as the tool calls have named none of it: a command may have written it. */
export function filterSessionArtifacts(
  artifacts: readonly ArtifactSummary[],
  sessionPaths: readonly string[],
): ArtifactSummary[] {
  const all = artifacts.filter(({ path }) => isPickerArtifact(path));
  const named = all.filter(({ path }) => sessionPaths.some((known) => artifactMatchesSessionPath(path, known)));
  return named.length > 0 ? named : all;
}
