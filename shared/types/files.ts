// Results of reading the user's files for the page.

export interface DirEntry {
  /** Relative to the session's folder, with forward slashes. */
  path: string;
  name: string;
  type: 'dir' | 'file';
  /** 0 for folders. */
  size: number;
}

export interface FileReadResult {
  /** The path as it was requested. */
  path: string;
  /** The complete text, or null if it can't be shown. */
  content: string | null;
  /** No text is returned. If `size` is 0, the file is missing; otherwise it is too large, binary or not a file. */
  truncated: boolean;
  size: number;
  mimeType: string | null;
  /**
   * Only set for a symbolic link: its target, which is what git stores as the link's content. The other fields
   * describe the target file.
   */
  linkTarget?: string;
}

/** Longer texts are not shown. */
export const MAX_TEXT_SIZE = 1024 * 1024;

/** Larger images and documents are not loaded. */
export const MAX_PREVIEW_BYTES = 10 * 1024 * 1024;

export interface ImageReadResult {
  /** Null if the file is missing, too large or not an image. */
  dataUrl: string | null;
}

export interface BytesReadResult {
  base64: string | null;
  /** Also set if the file has another type than requested; `base64` is then null. */
  mimeType: string | null;
}
