// The library colours code while the page is idle, but a busy page may not be idle for seconds. So the visible lines
// are coloured as soon as they appear, when their language has been loaded, and after a change of theme.
import type { editor } from 'monaco-editor/editor';

/**
 * Colouring a line requires all lines above it. Lines further down are left to the library, so that they don't block
 * the page.
 */
const MAX_LINES = 2000;
const FIRST_COLOURS_MS = 50;

/** The library has these properties but doesn't declare them. */
interface WithTokens {
  onDidChangeModelTokens(listener: () => void): void;
  getModel(): { getLineCount(): number; tokenization: { forceTokenization(lineNumber: number): void } } | null;
}

/** `isAheadOfView` colours the lines below the visible ones too. */
export function colourVisibleLines(viewer: editor.ICodeEditor, { isAheadOfView = false } = {}): void {
  const coloured = viewer as unknown as WithTokens;
  function colour(): void {
    const text = coloured.getModel();
    const lastLine = isAheadOfView
      ? Math.min(text?.getLineCount() ?? 0, MAX_LINES)
      : (viewer.getVisibleRanges().at(-1)?.endLineNumber ?? Infinity);
    if (lastLine <= MAX_LINES) text?.tokenization.forceTokenization(lastLine);
  }
  // A busy page shows the text before its colours.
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
