// The rows of a long list of changes cost little until the user gets near them.
import { type RefObject, useEffect, useState } from 'react';

/** Until it first comes near the visible part of the page an element is "unseen", later "near" or "away". */
type Sight = 'unseen' | 'near' | 'away';

const MARGIN = '200px 0px';

export function useSight(element: RefObject<Element | null>): Sight {
  const [sight, setSight] = useState<Sight>('unseen');
  useEffect(() => {
    const observer = new IntersectionObserver(
      (entries) => {
        const isNear = entries.at(-1)!.isIntersecting;
        setSight((last) => (isNear ? 'near' : last === 'unseen' ? last : 'away'));
      },
      // The scroller around the element would cut the first margin off.
      { rootMargin: MARGIN, scrollMargin: MARGIN } as IntersectionObserverInit,
    );
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, [element]);
  return sight;
}
