// The files that a design session creates for the user to view.

export const ARTIFACT_KINDS = ['html', 'css', 'md'] as const;
export type ArtifactKind = (typeof ARTIFACT_KINDS)[number];

export interface ArtifactSummary {
  path: string;
  /** Relative to the session's artifact folder, separated by "/". */
  name: string;
  kind: ArtifactKind;
  mtimeMs: number;
}

export interface ArtifactPreview {
  path: string;
  content: string;
  kind: ArtifactKind;
}

const ARTIFACT_EXTENSIONS: Readonly<Record<string, ArtifactKind>> = {
  '.html': 'html',
  '.htm': 'html',
  '.css': 'css',
  '.md': 'md',
  '.markdown': 'md',
};

/** Returns undefined for files that are not artifacts. */
export function getArtifactKind(fileName: string): ArtifactKind | undefined {
  const extension = fileName.slice(fileName.lastIndexOf('.')).toLowerCase();
  return Object.hasOwn(ARTIFACT_EXTENSIONS, extension) ? ARTIFACT_EXTENSIONS[extension] : undefined;
}

const isIndexPage = ({ kind, path }: ArtifactSummary): boolean =>
  kind === 'html' && /^index\.html?$/i.test(path.split(/[\\/]/).at(-1) ?? '');

/**
 * The artifact to show if the user hasn't selected one: the newest index page, otherwise the newest artifact. The list
 * is sorted by time, newest first.
 */
export const defaultPreviewArtifact = (artifacts: readonly ArtifactSummary[]): ArtifactSummary | undefined =>
  artifacts.find(isIndexPage) ?? artifacts[0];
