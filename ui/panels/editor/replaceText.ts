// Follows a file that changed: only the lines that differ are replaced in the editor's document, so that the reader's
// place, selection and marks stay.
import type { editor } from 'monaco-editor/editor';

/** Gives the number that the first of the lines below the change had before it. */
export function replaceText(model: editor.ITextModel, text: string): number {
  const before = model.getLinesContent();
  // A document is made without the mark that some files begin with.
  const after = text.replace(/^\uFEFF/, '').split(/\r\n|\r|\n/);
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  if (start === before.length && start === after.length) return Infinity;
  let kept = 0;
  while (kept < shorter - start && before[before.length - 1 - kept] === after[after.length - 1 - kept]) kept++;
  // Where lines only came or only went, a neighbour is replaced along with them, so that there is a line on each side.
  if (start + kept === shorter) {
    if (start > 0) start--;
    else kept--;
  }
  const endLine = before.length - kept;
  model.applyEdits([
    {
      range: {
        startLineNumber: start + 1,
        startColumn: 1,
        endLineNumber: endLine,
        endColumn: model.getLineMaxColumn(endLine),
      },
      text: after.slice(start, after.length - kept).join('\n'),
    },
  ]);
  return endLine + 1;
}
