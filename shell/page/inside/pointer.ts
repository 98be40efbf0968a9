// The pointer's look over a page, which the protocol of its browser does not tell.

const NO_TEXT = ['none', 'contain'];

/** "auto" is the text cursor over text that can be selected. */
function isOverText({ clientX: x, clientY: y }: MouseEvent, element: Element): boolean {
  if (NO_TEXT.includes(getComputedStyle(element).userSelect)) return false;
  const node = document.caretRangeFromPoint(x, y)?.startContainer;
  if (!(node instanceof Text) || node.parentElement !== element) return false;
  const range = document.createRange();
  range.selectNodeContents(node);
  return [...range.getClientRects()].some(
    ({ left, right, top, bottom }) => x >= left && x <= right && y >= top && y <= bottom,
  );
}

function cursorAt(event: MouseEvent): string {
  const element = event.composedPath()[0];
  if (!(element instanceof Element)) return 'default';
  // A picture of the page's own is left out; the keyword behind it stands last.
  const cursor = getComputedStyle(element).cursor.split(',').at(-1)!.trim();
  return cursor === 'auto' ? (isOverText(event, element) ? 'text' : 'default') : cursor;
}

export function watchPointer(tell: (cursor: string) => void): void {
  let last = '';
  window.addEventListener(
    'mousemove',
    (event) => {
      if (!event.isTrusted) return;
      const cursor = cursorAt(event);
      if (cursor !== last) tell(cursor);
      last = cursor;
    },
    { capture: true, passive: true },
  );
  // Another document may speak next.
  window.addEventListener('mouseout', ({ relatedTarget }) => (last = relatedTarget ? last : ''), true);
}
