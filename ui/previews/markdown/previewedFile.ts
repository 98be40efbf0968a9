// The file that a preview shows, for the links and images in its text. They get it this way because the text is drawn
// anew for every new set of components.
import { createContext } from 'react';
import type { FilePreviewProps } from '../previewProps';

export interface PreviewedFile extends Pick<FilePreviewProps, 'cwd' | 'filePath' | 'inactive'> {
  /** The addresses of pictures that the text names by a shorter one, by that one. */
  pictures?: ReadonlyMap<string, string>;
}

export const PreviewedFileContext = createContext<PreviewedFile>({ cwd: null, filePath: '', inactive: false });
