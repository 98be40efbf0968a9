// Returns to the last place in a preview when it is shown again, for example after another session. The code editor does
// this by itself.

/** The part of the file at the top edge of the view, and how many pixels above that edge it begins. */
interface Place {
  index: number;
  above: number;
}

/** The last place in each file, by the key of its preview. */
const places = new Map<string, Place>();
/** Long enough for a large file. If it is shorter now, the place is never reached. */
const MAX_LOADING_MS = 5000;

const SCROLLER = '[data-file-scroll]';

/** For example the pages of a PDF file, or groups of a table's rows. */
const partsOf = (scroller: Element): ArrayLike<Element> => scroller.firstElementChild?.children ?? [];

const distanceAbove = (part: Element, scroller: Element): number =>
  scroller.getBoundingClientRect().top - part.getBoundingClientRect().top;

/** Looks at few parts, because a long file has thousands, and each scroll event calls this. */
function placeIn(scroller: Element): Place | undefined {
  const parts = partsOf(scroller);
  let index = 0;
  for (let end = parts.length; end - index > 1;) {
    const middle = Math.floor((index + end) / 2);
    if (distanceAbove(parts[middle]!, scroller) < 0) end = middle;
    else index = middle;
  }
  const part = parts[index];
  return part && { index, above: distanceAbove(part, scroller) };
}

/** The scrolling element of the preview inside `area` has the attribute `data-file-scroll`. */
export function keepPlace(area: HTMLElement, key: string): () => void {
  let wanted = places.get(key);
  const end = performance.now() + MAX_LOADING_MS;
  const ended = new AbortController();
  const { signal } = ended;

  const restore = () => {
    if (!wanted || signal.aborted) return;
    const scroller = area.querySelector(SCROLLER);
    const part = scroller && partsOf(scroller)[wanted.index];
    if (part) {
      // Outside the view, its height would only be an estimate.
      (part as HTMLElement).style.contentVisibility = 'visible';
      scroller.scrollTop += wanted.above - distanceAbove(part, scroller);
      if (Math.abs(wanted.above - distanceAbove(part, scroller)) <= 1) wanted = undefined;
    }
    if (performance.now() > end) wanted = undefined;
    requestAnimationFrame(restore);
  };
  restore();

  const stop = () => (wanted = undefined);
  for (const gesture of ['wheel', 'pointerdown', 'keydown'])
    area.addEventListener(gesture, stop, { capture: true, passive: true, signal });
  const onScroll = ({ target }: Event) => {
    const scroller = target as Element;
    const place = !wanted && scroller.matches(SCROLLER) && placeIn(scroller);
    if (place) places.set(key, place);
  };
  area.addEventListener('scroll', onScroll, { capture: true, signal });
  return () => ended.abort();
}
