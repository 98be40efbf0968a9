// The files that a design session makes for the user to look at.

export const ARTIFACT_KINDS = ['html', 'css', 'md'] as const;
export type ArtifactKind = (typeof ARTIFACT_KINDS)[number];

export interface ArtifactSummary {
  path: string;
  /** Relative to the session's artifact folder, with "/" between folders. */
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

/** Nothing for a file that is no artifact. */
export function getArtifactKind(fileName: string): ArtifactKind | undefined {
  const extension = fileName.slice(fileName.lastIndexOf('.')).toLowerCase();
  return Object.hasOwn(ARTIFACT_EXTENSIONS, extension) ? ARTIFACT_EXTENSIONS[extension] : undefined;
}

const isIndexPage = ({ kind, path }: ArtifactSummary): boolean =>
  kind === 'html' && /^index\.html?$/i.test(path.split(/[\\/]/).at(-1) ?? '');

/** What is shown when nobody has chosen: the newest index page, else the newest artifact. The list begins with it. */
export const defaultPreviewArtifact = (artifacts: readonly ArtifactSummary[]): ArtifactSummary | undefined =>
  artifacts.find(isIndexPage) ?? artifacts[0];
