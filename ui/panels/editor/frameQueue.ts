// Building a diff editor blocks the page for a moment, and a screenful of them may be wanted at once. So each waits for
// a frame of its own, those in sight first and from the top.

interface Waiting {
  place: Element;
  build: () => void;
}

const waiting = new Set<Waiting>();
let frame = 0;

/** How far down it is in the window. What has left it at the top is as far away as what is yet to come. */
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

/** Calls `build` when its turn has come. The function that it gives back takes it out of the queue. */
export function buildInTurn(place: Element, build: () => void): () => void {
  const entry = { place, build };
  waiting.add(entry);
  frame ||= requestAnimationFrame(buildNext);
  return () => void waiting.delete(entry);
}
