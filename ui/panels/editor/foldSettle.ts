// A folded diff is first drawn as two whole texts and folds when they have been compared. It stays hidden until then, so
// that nothing jumps, and its height is told whenever it has come to rest.
import type { editor } from 'monaco-editor/editor';

const SETTLE_MS = 150;
const REVEAL_FALLBACK_MS = 2000;

/** The content height includes a horizontal scrollbar that shows. */
type Side = Pick<editor.ICodeEditor, 'getContentHeight' | 'onDidContentSizeChange'>;

export interface FoldingDiffEditor {
  getOriginalEditor(): Side;
  getModifiedEditor(): Side;
  onDidUpdateDiff: editor.IDiffEditor['onDidUpdateDiff'];
}

export interface FoldSettle {
  /** Hides the diff again, until that of its new texts has come to rest. */
  reset(): void;
  dispose(): void;
}

export function setupFoldSettle(
  diffEditor: FoldingDiffEditor,
  container: HTMLElement,
  onContentHeight?: (height: number) => void,
): FoldSettle {
  const sides = [diffEditor.getOriginalEditor(), diffEditor.getModifiedEditor()];
  let settleTimer: ReturnType<typeof setTimeout> | undefined;
  let fallbackTimer: ReturnType<typeof setTimeout> | undefined;
  let hasLanded = false;

  const show = () => (container.style.visibility = '');

  function scheduleReveal(): void {
    clearTimeout(settleTimer);
    settleTimer = setTimeout(() => {
      if (!hasLanded) return;
      const height = Math.max(...sides.map((side) => side.getContentHeight()));
      if (height > 0) onContentHeight?.(height);
      show();
    }, SETTLE_MS);
  }

  function dispose(): void {
    clearTimeout(settleTimer);
    clearTimeout(fallbackTimer);
  }

  function reset(): void {
    dispose();
    hasLanded = false;
    container.style.visibility = 'hidden';
    fallbackTimer = setTimeout(() => {
      hasLanded = true;
      show();
    }, REVEAL_FALLBACK_MS);
  }

  // The editor ends these with itself.
  diffEditor.onDidUpdateDiff(() => {
    hasLanded = true;
    clearTimeout(fallbackTimer);
    scheduleReveal();
  });
  for (const side of sides) side.onDidContentSizeChange(scheduleReveal);
  reset();
  return { reset, dispose };
}
