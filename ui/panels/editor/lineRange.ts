// Which lines a selection in the code editor covers.
import type { ISelection } from 'monaco-editor/editor';
import type { SelectedLines } from './viewerProps';

/** Null without a selection: a caret selects no line. */
export function lineRangeFromSelection(selection: ISelection | null): SelectedLines | null {
  if (!selection) return null;
  const ends = [
    { line: selection.selectionStartLineNumber, column: selection.selectionStartColumn },
    { line: selection.positionLineNumber, column: selection.positionColumn },
  ].sort((a, b) => a.line - b.line || a.column - b.column);
  const [first, last] = [ends[0]!, ends[1]!];
  if (first.line === last.line && first.column === last.column) return null;
  // Whole lines are selected up to the start of the line after them.
  const endsBefore = last.column === 1 && last.line > first.line;
  return { startLine: first.line, endLine: endsBefore ? last.line - 1 : last.line };
}
