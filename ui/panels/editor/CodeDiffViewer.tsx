// Two versions of one text file in the code editor, to compare.
import type { Ref } from 'react';

export const FOLDED_LINE_HEIGHT = 18;

export interface DiffViewerHandle {
  goToNextDiff(): void;
  goToPrevDiff(): void;
}

export interface CodeDiffViewerProps {
  ref?: Ref<DiffViewerHandle>;
  originalContent: string;
  modifiedContent: string;
  filePath: string;
  renderSideBySide?: boolean;
  wordWrap?: boolean;
  /** Only what changed shows, with a few lines around it. */
  foldUnchanged?: boolean;
  /** The settled height of what shows, in folded mode. */
  onContentHeight?: (height: number) => void;
  /** Where the reader was is kept under it while the viewer is away. */
  viewStateKey?: string;
}

export const CodeDiffViewer = ({ modifiedContent }: CodeDiffViewerProps) => <pre>{modifiedContent}</pre>;
