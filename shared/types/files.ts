// What the main process reads of the user's files for the page.

export interface DirEntry {
  /** Relative to the session's folder, with forward slashes. */
  path: string;
  name: string;
  type: 'dir' | 'file';
  /** 0 for a folder. */
  size: number;
}

export interface FileReadResult {
  /** As it was asked for. */
  path: string;
  /** The whole text, or null when there is none to show. */
  content: string | null;
  /** No text is served: with a size of 0 the file is missing, else it is too large, binary or no file. */
  truncated: boolean;
  size: number;
  mimeType: string | null;
  /** Only of a link: where it leads, which is the text that git keeps of it. The rest is of the file that is there. */
  linkTarget?: string;
}

/** Larger images and documents are not served. */
export const MAX_PREVIEW_BYTES = 10 * 1024 * 1024;

export interface ImageReadResult {
  /** Null when the file is missing, too large or no image. */
  dataUrl: string | null;
}

export interface BytesReadResult {
  base64: string | null;
  /** Also given for a file of another kind, whose bytes are not. */
  mimeType: string | null;
}
