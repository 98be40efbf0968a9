// Creating a diff editor blocks the page for a moment, and a whole screen of them may be needed at the same time. So
// each one waits for a frame of its own. The visible ones come first, from top to bottom.

interface Waiting {
  place: Element;
  build: () => void;
}

const waiting = new Set<Waiting>();
let frame = 0;

/**
 * The distance from the top of the window. A place that is above the window counts like one at the same distance below
 * it.
 */
function distance({ place }: Waiting): number {
  const { top, bottom } = place.getBoundingClientRect();
  return bottom > 0 ? top : innerHeight - bottom;
}

function buildNext(): void {
  let next: Waiting | undefined;
  let least = Infinity;
  for (const candidate of waiting) {
    const its = distance(candidate);
    if (its >= least) continue;
    least = its;
    next = candidate;
  }
  if (next) waiting.delete(next);
  frame = waiting.size > 0 ? requestAnimationFrame(buildNext) : 0;
  next?.build();
}

/** Calls `build` when it is its turn. The returned function removes it from the queue. */
export function buildInTurn(place: Element, build: () => void): () => void {
  const entry = { place, build };
  waiting.add(entry);
  frame ||= requestAnimationFrame(buildNext);
  return () => void waiting.delete(entry);
}
