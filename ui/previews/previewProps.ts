// The props that every preview receives.

export interface FilePreviewProps {
  /** The session's folder. */
  cwd: string | null;
  /** Relative to the folder, or absolute. Each path has its own preview. */
  filePath: string;
  /** Set while something else is shown. Nothing is read then, and the last content stays. */
  inactive: boolean;
  /** The type that the main process found in the file; null until the file has been read. */
  mimeType: string | null;
  onOpenExternal: () => void;
}
