// Keeps the selected text of a PDF page or a slide from jumping while the pointer is between two lines or beside them.

/** Where the text begins that the user selects from an empty spot of a PDF page, for example from the margin. */
function startBeside({ target, clientX, clientY }: MouseEvent): CaretPosition | null {
  const page = target as Element;
  const lines = [...page.querySelectorAll(':scope.textLayer > span')].map((line) => {
    const { left, right, top, bottom } = line.getBoundingClientRect();
    // So close to the end of the line that the caret is behind the last letter, even if that is a narrow full stop.
    const x = Math.min(Math.max(clientX, left + 0.1), right - 0.1);
    const y = Math.min(Math.max(clientY, top + 1), bottom - 1);
    return { x, y, across: Math.abs(clientX - x), down: Math.abs(clientY - y) };
  });
  const distances = lines.map(({ across, down }) => across + down);
  const nearest = distances.indexOf(Math.min(...distances));
  // After the end of a short line, the one above or below can be nearer, so the height counts most. The lines of another
  // column may have the same height, but they are further away in the document.
  const around = lines.slice(Math.max(nearest - 3, 0), nearest + 4);
  around.sort((a, b) => a.across - b.across + 20 * (a.down - b.down));
  const places = around.map(({ x, y }) => document.caretPositionFromPoint(x, y));
  // A line that is scrolled out of view may be under the toolbar.
  return places.find((place) => place && page.contains(place.offsetNode)) ?? null;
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
    const line = node?.parentElement?.closest('.textLayer > span, [data-ooxml-selection-run]');
    if (!line) return;
    // If this left only a caret, the drag would end.
    if (start && !(node === start.offsetNode && offset === start.offset)) {
      selection.setBaseAndExtent(start.offsetNode, start.offset, node!, offset);
      start = null;
    }
    line[selection.direction === 'backward' ? 'before' : 'after'](cover);
  };
  const begin = (event: MouseEvent) => {
    const isNew = event.button === 0 && event.detail === 1 && !event.shiftKey;
    start = isNew ? startBeside(event) : null;
    document.addEventListener('selectionchange', follow);
    if (!start) return;
    // Otherwise, the browser would select from any line, or drag the selected text if the spot is between its lines.
    document.getSelection()!.setPosition(start.offsetNode, start.offset);
    follow();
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
