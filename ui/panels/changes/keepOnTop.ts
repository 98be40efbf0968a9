// A file that the user asked for is scrolled to the top of the list, and has to stay there while the diffs around it
// are still finding their heights.

const OWN_MOVES = ['wheel', 'pointerdown', 'touchstart', 'keydown'] as const;

/** Ends by itself when the user moves the list. `content` is all that the list scrolls. Gives the way to end it. */
export function keepOnTop(scroller: HTMLElement, content: HTMLElement, row: Element): () => void {
  const ended = new AbortController();
  const resizes = new ResizeObserver(() => {
    if (!row.isConnected) return ended.abort();
    scroller.scrollTop += row.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
  });
  ended.signal.addEventListener('abort', () => resizes.disconnect());
  for (const move of OWN_MOVES)
    scroller.addEventListener(move, () => ended.abort(), { signal: ended.signal, passive: true });
  // Its first report comes at once.
  resizes.observe(content);
  return () => ended.abort();
}
