// Keeps the selected text of a PDF page or a slide from jumping while the pointer is between two lines or beside them.

/** Where the text begins that the user selects from an empty spot of a PDF page, for example from the margin. */
function startBeside({ target, clientX, clientY }: MouseEvent): CaretPosition | null {
  const gap = (at: number, from: number, to: number) => Math.max(from - at, at - to, 0);
  let least = Infinity;
  let x = 0;
  let y = 0;
  for (const line of (target as Element).querySelectorAll(':scope.textLayer > span')) {
    const { left, right, top, bottom } = line.getBoundingClientRect();
    // The height counts most, because a line can end far from the margin.
    const distance = gap(clientX, left, right) + 20 * gap(clientY, top, bottom);
    if (distance >= least) continue;
    least = distance;
    x = Math.min(Math.max(clientX, left + 1), right - 1);
    y = Math.min(Math.max(clientY, top + 1), bottom - 1);
  }
  return least < Infinity ? document.caretPositionFromPoint(x, y) : null;
}

/**
 * The lines of a page are positioned freely, so the browser can assign an empty spot to any of them. During a
 * selection, the empty space is therefore covered by an element that is directly after the selected text in the
 * document, or before it if the user selects upwards. If the selection begins at an empty spot, its start is corrected.
 */
export function steadySelection(pages: HTMLElement): () => void {
  const cover = document.createElement('div');
  // The page or slide clips it. On a slide, it is within a text box.
  cover.className = 'absolute -inset-[100vmax]';

  let start: CaretPosition | null = null;

  const follow = () => {
    const selection = document.getSelection()!;
    const { focusNode: node, focusOffset: offset } = selection;
    // If this left only a caret, the drag would end.
    if (start && node && !selection.isCollapsed && !(node === start.offsetNode && offset === start.offset)) {
      selection.setBaseAndExtent(start.offsetNode, start.offset, node, offset);
      start = null;
    }
    const { focusNode, direction } = selection;
    const line = focusNode?.parentElement?.closest('.textLayer > span, [data-ooxml-selection-run]');
    if (line) line[direction === 'backward' ? 'before' : 'after'](cover);
  };
  const begin = (event: MouseEvent) => {
    const isNew = event.button === 0 && event.detail === 1 && !event.shiftKey;
    start = isNew ? startBeside(event) : null;
    // Otherwise, the browser drags the selected text if the spot is between two of its lines.
    if (start) document.getSelection()!.removeAllRanges();
    document.addEventListener('selectionchange', follow);
  };
  const end = () => {
    document.removeEventListener('selectionchange', follow);
    cover.remove();
    // After a click without a drag, Shift+click selects from here.
    if (start) document.getSelection()!.setPosition(start.offsetNode, start.offset);
    start = null;
  };
  const endings = ['pointerup', 'pointercancel', 'blur'];

  pages.addEventListener('mousedown', begin);
  for (const name of endings) window.addEventListener(name, end);
  return () => {
    end();
    pages.removeEventListener('mousedown', begin);
    for (const name of endings) window.removeEventListener(name, end);
  };
}
