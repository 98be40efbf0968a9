// Keeps the text that the user reads in place when a new width wraps it differently. The browser only does that if no
// distance above the text changes as well, and never when the user zooms.

/** Text this close to an edge of the view is faded. */
const EDGE_PX = 24;

/** Returns the smallest block at this height or, in a gap, the next one below it. */
function blockAt(height: number, parent: Element): Element | undefined {
  for (const child of parent.children) {
    if (child.getBoundingClientRect().bottom <= height) continue;
    const { display, position } = getComputedStyle(child);
    // A pinned prompt stays where it is while the text scrolls.
    if (display !== 'inline' && position !== 'sticky') return blockAt(height, child) ?? child;
  }
  return undefined;
}

/** The first block in view, how much of it is above the view, and where in the view the rest begins at this width. */
interface Place {
  block: Element;
  share: number;
  top: number;
  width: number;
}

export class ReadingPlace {
  #first: Place | undefined;

  constructor(private readonly scroller: HTMLElement) {}

  forget(): void {
    this.#first = undefined;
  }

  /**
   * Call this on each scroll event. It doesn't look for a new place, because that would slow down scrolling. Until the
   * user has stopped, the browser keeps the place as well as it can.
   */
  checkScroll(): void {
    if (!this.#first) return;
    // A shorter text can move the view to the end before its new size is reported.
    if (this.#first.width !== this.scroller.clientWidth) this.keep();
    else if (Math.abs(this.#moved(this.#first)) >= 1) this.forget();
  }

  /** Call this when the user has scrolled, and when the size of the view or its content has changed. */
  keep(): void {
    const first = this.#first;
    // A block that has been removed or collapsed has no height.
    if (!first?.block.getBoundingClientRect().height) return this.#note();
    const moved = this.#moved(first);
    const width = this.scroller.clientWidth;
    if (width !== first.width) {
      this.scroller.scrollTop += moved;
      first.width = width;
    } else if (Math.abs(moved) >= 1) this.#note();
  }

  #moved({ block, share, top }: Place): number {
    const view = this.scroller.getBoundingClientRect();
    const { top: blockTop, height } = block.getBoundingClientRect();
    return blockTop + share * height - view.top - Math.min(top, view.height - EDGE_PX);
  }

  #note(): void {
    const view = this.scroller.getBoundingClientRect();
    const edge = view.top + EDGE_PX;
    const block = blockAt(edge, this.scroller);
    if (!block) return this.forget();
    const { top, height } = block.getBoundingClientRect();
    const share = Math.max(0, edge - top) / height;
    this.#first = { block, share, top: Math.max(top, edge) - view.top, width: this.scroller.clientWidth };
  }
}
