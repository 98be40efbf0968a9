// The library colours code while the page is idle, and a busy page may not be idle for seconds. So the lines in view are
// coloured as soon as they show, when their language has been loaded, and after a change of theme.
import type { editor } from 'monaco-editor/editor';

/** Lines further down depend on all those above them. These are left to the library, so that the page is not held up. */
const MAX_LINES = 2000;
const FIRST_COLOURS_MS = 50;

/** The library has these members, but does not declare them. */
interface WithTokens {
  onDidChangeModelTokens(listener: () => void): void;
  getModel(): { tokenization: { forceTokenization(lineNumber: number): void } } | null;
}

export function colourVisibleLines(viewer: editor.ICodeEditor): void {
  const coloured = viewer as unknown as WithTokens;
  function colour(): void {
    const lastLine = viewer.getVisibleRanges().at(-1)?.endLineNumber ?? Infinity;
    if (lastLine <= MAX_LINES) coloured.getModel()?.tokenization.forceTokenization(lastLine);
  }
  // The text comes first, as far as the page has anything else to do.
  viewer.onDidChangeModel(() => requestIdleCallback(colour, { timeout: FIRST_COLOURS_MS }));
  let isDue = false;
  coloured.onDidChangeModelTokens(() => {
    if (isDue) return;
    isDue = true;
    // The editor reports that the colours are gone before it can make new ones.
    queueMicrotask(() => {
      isDue = false;
      colour();
    });
  });
}
