// Reports the shape of the mouse pointer over a page, because the browser's protocol doesn't.

const NO_TEXT = ['none', 'contain'];

/** With "auto", the pointer is a text cursor over selectable text. */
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
  // Custom images aren't supported. The last value is the keyword for browsers that can't show the image.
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
  // The pointer may enter another document, which then reports its own shape.
  window.addEventListener('mouseout', ({ relatedTarget }) => (last = relatedTarget ? last : ''), true);
}
