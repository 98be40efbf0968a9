// Returns to the last place in a preview when it is shown again, for example after another session. The code editor does
// this by itself.
import { boundedLruInsert } from '../editor/boundedLru';

/** The part of the file at the top edge of the view, and how many pixels above that edge it begins. */
interface Place {
  index: number;
  above: number;
}

/** The last place in each file, by the key of its preview. */
const places = new Map<string, Place>();
const MAX_PLACES = 200;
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
  let place: Place | undefined;
  for (let start = 0, end = parts.length; start < end;) {
    const index = Math.floor((start + end) / 2);
    const above = distanceAbove(parts[index]!, scroller);
    if (above < 0) end = index;
    else {
      place = { index, above };
      start = index + 1;
    }
  }
  return place;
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
    if (place) boundedLruInsert(places, key, place, MAX_PLACES);
  };
  area.addEventListener('scroll', onScroll, { capture: true, signal });
  return () => ended.abort();
}
