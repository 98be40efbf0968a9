// Determines which lines are selected in the code editor.
import type { ISelection } from 'monaco-editor/editor';
import type { SelectedLines } from './viewerProps';

/** Returns null if the selection is empty. */
export function lineRangeFromSelection(selection: ISelection | null): SelectedLines | null {
  if (!selection) return null;
  const ends = [
    { line: selection.selectionStartLineNumber, column: selection.selectionStartColumn },
    { line: selection.positionLineNumber, column: selection.positionColumn },
  ].sort((a, b) => a.line - b.line || a.column - b.column);
  const [first, last] = [ends[0]!, ends[1]!];
  if (first.line === last.line && first.column === last.column) return null;
  // A selection of whole lines ends at the start of the next line.
  const endsBefore = last.column === 1 && last.line > first.line;
  return { startLine: first.line, endLine: endsBefore ? last.line - 1 : last.line };
}
