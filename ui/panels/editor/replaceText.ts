// Updates a document in the editor after its file has changed. Only the lines that differ are replaced, so that the
// scroll position, selection and marks are kept.
import type { editor } from 'monaco-editor/editor';

/** Returns the previous line number of the first line after the change, or Infinity if nothing has changed. */
export function replaceText(model: editor.ITextModel, text: string): number {
  const before = model.getLinesContent();
  // The editor removes the byte order mark that some files begin with.
  const after = text.replace(/^\uFEFF/, '').split(/\r\n|\r|\n/);
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  if (start === before.length && start === after.length) return Infinity;
  let kept = 0;
  while (kept < shorter - start && before[before.length - 1 - kept] === after[after.length - 1 - kept]) kept++;
  // If lines were only added or only removed, this also replaces a neighbouring line, so that neither side is empty.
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

/**
 * Like `replaceText`, but keeps the visible lines in place when lines are added or removed above them. At the top of a
 * diff, which may begin with hidden lines, the user sees what is added there.
 */
export function followFile(viewer: editor.ICodeEditor, model: editor.ITextModel, text: string): number {
  const top = viewer.getScrollTop();
  const line = viewer.getVisibleRanges()[0]?.startLineNumber ?? 1;
  const offset = top - viewer.getTopForLineNumber(line);
  const count = model.getLineCount();
  const next = replaceText(model, text);
  if (top > 0 && line >= next) {
    const added = model.getLineCount() - count;
    viewer.setScrollTop(viewer.getTopForLineNumber(line + added) + offset);
  }
  return next;
}
