// The editor first draws a collapsed diff as two complete, unmarked versions. It collapses and marks them once they
// have been compared. The diff stays hidden until then, so that nothing jumps and no change looks like unchanged text.
// Its height is reported whenever it has settled.
import type { editor } from 'monaco-editor/editor';

const SETTLE_MS = 150;
/** How long changed text may be shown with the marks of the previous comparison. */
const OUTDATED_MS = 2000;

/** The content height includes the horizontal scrollbar if it is visible. */
type Side = Pick<editor.ICodeEditor, 'getContentHeight' | 'onDidContentSizeChange'>;

export interface FoldingDiffEditor {
  getOriginalEditor(): Side;
  getModifiedEditor(): Side;
  onDidUpdateDiff: editor.IDiffEditor['onDidUpdateDiff'];
}

export interface FoldSettle {
  /** Hides the diff until its new versions have been compared. */
  reset(): void;
  /** Like `reset`, but for small edits: the diff is only hidden if the comparison takes long. */
  update(): void;
  dispose(): void;
}

/** While the versions are being compared, the container has the attribute `data-comparing`. */
export function setupFoldSettle(
  diffEditor: FoldingDiffEditor,
  container: HTMLElement,
  onContentHeight?: (height: number) => void,
): FoldSettle {
  const sides = [diffEditor.getOriginalEditor(), diffEditor.getModifiedEditor()];
  let settleTimer: ReturnType<typeof setTimeout> | undefined;
  let outdatedTimer: ReturnType<typeof setTimeout> | undefined;
  let hasLanded = false;

  const hide = () => void container.toggleAttribute('data-comparing', true);

  function scheduleReveal(): void {
    clearTimeout(settleTimer);
    if (!hasLanded) return;
    // By the time the editor reports a comparison, it has collapsed the diff. So a hidden diff can be shown
    // immediately.
    const isHidden = container.hasAttribute('data-comparing');
    settleTimer = setTimeout(
      () => {
        const height = Math.max(...sides.map((side) => side.getContentHeight()));
        if (height > 0) onContentHeight?.(height);
        container.removeAttribute('data-comparing');
      },
      isHidden ? 0 : SETTLE_MS,
    );
  }

  function dispose(): void {
    clearTimeout(settleTimer);
    clearTimeout(outdatedTimer);
  }

  function reset(): void {
    dispose();
    hasLanded = false;
    hide();
  }

  function update(): void {
    dispose();
    hasLanded = false;
    outdatedTimer = setTimeout(hide, OUTDATED_MS);
  }

  // These listeners end with the editor.
  diffEditor.onDidUpdateDiff(() => {
    hasLanded = true;
    clearTimeout(outdatedTimer);
    scheduleReveal();
  });
  for (const side of sides) side.onDidContentSizeChange(scheduleReveal);
  reset();
  return { reset, update, dispose };
}
