// The props of the viewers, in a file that loads neither the viewers nor the editor.
import type { Ref } from 'react';
import type { LineRange } from '@/ui/foundation/panel/fileRevealStore';

export interface SelectedLines {
  /** Line numbers start at 1, and both lines are included. */
  startLine: number;
  endLine: number;
}

export interface CodeViewerProps {
  /** Null until the text has been read. If the file is already shown, its previous text stays until then. */
  value: string | null;
  /** Determines the language and, together with `sessionId`, the editor's document. */
  filePath: string;
  sessionId: string;
  language?: string;
  wordWrap?: boolean;
  revealRange?: LineRange;
  /** Distinguishes a new request from an earlier one for the same lines. */
  revealNonce?: number;
  onRevealHandled?: () => void;
  /** Null means the whole file. */
  onCopyToChat?: (lines: SelectedLines | null) => void;
}

/** The line height in pixels if `foldUnchanged` is set. */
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
  /** Shows only the changes, with a few lines around them. */
  foldUnchanged?: boolean;
  /** Receives the settled content height if `foldUnchanged` is set. */
  onContentHeight?: (height: number) => void;
  /** The key under which the scroll position is kept while the viewer isn't mounted. */
  viewStateKey?: string;
}
