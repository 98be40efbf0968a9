// What every preview is told about the file that it shows.

export interface FilePreviewProps {
  /** The session's folder. */
  cwd: string | null;
  /** Relative to the folder, or absolute. Another path gets a preview of its own. */
  filePath: string;
  /** Something else shows: nothing is read, and what was read stays. */
  inactive: boolean;
  /** What the main process found in the file; null until it has been read. */
  mimeType: string | null;
  onOpenExternal: () => void;
}
