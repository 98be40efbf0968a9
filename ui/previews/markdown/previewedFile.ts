// The file that a preview shows, for the links and images in its text. They read it from a context. If the file were
// passed in a new set of components instead, the whole text would be rendered again.
import { createContext } from 'react';
import type { FilePreviewProps } from '../previewProps';

export interface PreviewedFile extends Pick<FilePreviewProps, 'cwd' | 'filePath' | 'inactive'> {
  /** The data URLs of pictures, by the short address that the text contains instead. */
  pictures?: ReadonlyMap<string, string>;
}

export const PreviewedFileContext = createContext<PreviewedFile>({ cwd: null, filePath: '', inactive: false });
