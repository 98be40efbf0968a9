// Keeps the selected text of a PDF page or a slide from jumping while the pointer is between two lines or beside them.

type Edges = Pick<DOMRect, 'top' | 'bottom'>;

/** Another column begins further up. */
const isSameColumn = (line?: Edges, next?: Edges): boolean => !!line && !!next && next.bottom > line.top;

/** Where the text begins that the user selects from an empty spot of a PDF page, for example from the margin. */
function startBeside({ target, clientX, clientY }: MouseEvent): CaretPosition | null {
  const page = target as Element;
  const lines = [...page.querySelectorAll(':scope.textLayer > span')].map((line) => {
    const { left, right, top, bottom } = line.getBoundingClientRect();
    // So close to the end of the line that the caret is behind the last letter, even if that is a narrow full stop. The
    // browser rounds the line's edges to whole pixels.
    const x = Math.min(Math.max(clientX, left + 0.5), right - 0.5);
    const y = Math.min(Math.max(clientY, top + 1), bottom - 1);
    return { x, y, top, bottom, across: Math.abs(clientX - x), down: Math.abs(clientY - y) };
  });
  const distances = lines.map(({ across, down }) => across + down);
  const nearest = distances.indexOf(Math.min(...distances));
  // After the end of a short line, the one above or below can be nearer, so the height counts most. There may be
  // many words in between, because each word of justified text is an element of its own.
  let first = nearest;
  let end = nearest + 1;
  while (isSameColumn(lines[first - 1], lines[first])) first--;
  while (isSameColumn(lines[end - 1], lines[end])) end++;
  const column = lines.slice(first, end).sort((a, b) => a.across - b.across + 20 * (a.down - b.down));
  const places = column.slice(0, 7).map(({ x, y }) => document.caretPositionFromPoint(x, y));
  // A line that is scrolled out of view may be under the toolbar.
  return places.find((place) => place && page.contains(place.offsetNode)) ?? null;
}

const LINES = '.textLayer > span, [data-ooxml-selection-run]';

/**
 * The lines of a page are positioned freely, so the browser can assign an empty spot to any of them. During a
 * selection, the empty space is therefore covered by an element that is directly after the selected text in the
 * document, or before it if the user selects upwards. If the selection begins at an empty spot, its start is corrected.
 */
export function steadySelection(pages: HTMLElement): () => void {
  const cover = document.createElement('div');
  // The page or slide clips it. On a slide, it is within a text box.
  cover.className = 'absolute -inset-[100vmax]';
  cover.dataset.selectionCover = '';

  let start: CaretPosition | null = null;
  /** The line beside which the cover is in the document. */
  let last: Element | null = null;

  const placeCover = (line: Element, side: 'before' | 'after') => {
    last = line;
    // On a page with thousands of lines, each change takes long.
    if (cover !== (side === 'after' ? line.nextSibling : line.previousSibling)) line[side](cover);
  };
  const follow = () => {
    const selection = document.getSelection()!;
    const { focusNode: node, focusOffset: offset } = selection;
    const line = node?.parentElement?.closest(LINES);
    if (!line) return;
    const isStart = (at: Node | null, letter: number) => at === start?.offsetNode && letter === start?.offset;
    // After a moment in which nothing was selected, the browser would begin again at the pointer.
    if (start && !isStart(selection.anchorNode, selection.anchorOffset) && !isStart(node, offset))
      selection.setBaseAndExtent(start.offsetNode, start.offset, node!, offset);
    placeCover(line, selection.direction === 'backward' ? 'before' : 'after');
  };
  /** Moves the cover to where one has read until the pointer, which may not have touched a short line beside it. */
  const move = ({ target, clientX, clientY }: MouseEvent) => {
    if (!last || (target as Element).closest(LINES)) return;
    const lines = [...pages.querySelectorAll(LINES)];
    const boxes = lines.map((line) => line.getBoundingClientRect());
    const box = (index: number) => boxes[index]!;
    const isRead = (index: number) => {
      const { left, top, bottom } = box(index);
      return clientY > bottom || (clientY > top && clientX > left);
    };
    const continues = (index: number) => index > 0 && index < lines.length && isSameColumn(box(index - 1), box(index));
    let index = lines.indexOf(last);
    while (continues(index + 1) && isRead(index + 1)) index++;
    while (continues(index) && !isRead(index)) index--;
    // In a table, the next cell can begin further up. At the pointer's height, its text is the nearest one.
    const row = [...lines.keys()].filter((at) => box(at).top < clientY && clientY < box(at).bottom);
    row.sort((a, b) => box(a).left - box(b).left);
    const read = row.findLast(isRead);
    if (read === undefined) index = Math.min(index, row[0] ?? index);
    else index = Math.max(index, read);
    placeCover(lines[index]!, isRead(index) ? 'after' : 'before');
  };
  const begin = (event: MouseEvent) => {
    const isNew = event.button === 0 && event.detail === 1 && !event.shiftKey;
    start = isNew ? startBeside(event) : null;
    last = null;
    document.addEventListener('selectionchange', follow);
    pages.addEventListener('mousemove', move);
    if (!start) return;
    // Otherwise, the browser would select from any line, or drag the selected text if the spot is between its lines.
    document.getSelection()!.setPosition(start.offsetNode, start.offset);
    follow();
  };
  const end = () => {
    document.removeEventListener('selectionchange', follow);
    pages.removeEventListener('mousemove', move);
    const selection = document.getSelection()!;
    const { focusNode, focusOffset, isCollapsed } = selection;
    // After a click without a drag, Shift+click selects from here.
    if (start && isCollapsed) selection.setPosition(start.offsetNode, start.offset);
    // The pointer has only been beside the text.
    else if (start) selection.setBaseAndExtent(start.offsetNode, start.offset, focusNode!, focusOffset);
    start = null;
    cover.remove();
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
