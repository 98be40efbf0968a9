// One file's text in the code editor, to read.
import type { LineRange } from '@/ui/foundation/panel/fileRevealStore';

export interface SelectedLines {
  /** From 1, both included. */
  startLine: number;
  endLine: number;
}

export interface CodeViewerProps {
  /** Null while there is no text yet. */
  value: string | null;
  /** Decides the language, and together with `sessionId` which document of the editor shows. */
  filePath: string;
  sessionId: string;
  language?: string;
  wordWrap?: boolean;
  revealRange?: LineRange;
  revealNonce?: number;
  onRevealHandled?: () => void;
  /** Null stands for the whole file. */
  onCopyToChat?: (lines: SelectedLines | null) => void;
}

export const CodeViewer = ({ value }: CodeViewerProps) => <pre>{value}</pre>;
