// What the viewers are given, in a file that loads neither them nor the editor.
import type { Ref } from 'react';
import type { LineRange } from '@/ui/foundation/panel/fileRevealStore';

export interface SelectedLines {
  /** From 1, both included. */
  startLine: number;
  endLine: number;
}

export interface CodeViewerProps {
  /** Null while there is no text yet, or none that is up to date: the file keeps what it shows. */
  value: string | null;
  /** Decides the language, and together with `sessionId` which document of the editor shows. */
  filePath: string;
  sessionId: string;
  language?: string;
  wordWrap?: boolean;
  revealRange?: LineRange;
  /** Tells a new request to reveal from an earlier one for the same lines. */
  revealNonce?: number;
  onRevealHandled?: () => void;
  /** Null stands for the whole file. */
  onCopyToChat?: (lines: SelectedLines | null) => void;
}

/** In pixels, where only what changed shows. */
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
