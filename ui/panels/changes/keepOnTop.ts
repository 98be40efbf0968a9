// Scrolls a file that the user has selected to the top of the list, and keeps it there while the diffs around it are
// still changing their heights.

const USER_EVENTS = ['wheel', 'pointerdown', 'touchstart', 'keydown'] as const;

/**
 * Ends when the user scrolls, or when the returned function is called. `content` is the element that the list scrolls.
 */
export function keepOnTop(scroller: HTMLElement, content: HTMLElement, row: Element): () => void {
  const ended = new AbortController();
  const resizes = new ResizeObserver(() => {
    if (!row.isConnected) return ended.abort();
    scroller.scrollTop += row.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
  });
  ended.signal.addEventListener('abort', () => resizes.disconnect());
  for (const event of USER_EVENTS)
    scroller.addEventListener(event, () => ended.abort(), { signal: ended.signal, passive: true });
  // The first report comes immediately and scrolls to the row.
  resizes.observe(content);
  return () => ended.abort();
}
