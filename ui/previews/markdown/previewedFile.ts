// The file that a preview shows, for the links and images in its text. This is a context because a new set of
// components would render the whole text again.
import { createContext } from 'react';
import type { FilePreviewProps } from '../previewProps';

export interface PreviewedFile extends Pick<FilePreviewProps, 'cwd' | 'filePath' | 'inactive'> {
  /** The addresses of pictures for which the text contains a shorter one, by that shorter address. */
  pictures?: ReadonlyMap<string, string>;
}

export const PreviewedFileContext = createContext<PreviewedFile>({ cwd: null, filePath: '', inactive: false });
