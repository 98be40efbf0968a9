// Reports whether a row of a long list is near the visible part of the page, so that rows further away cost little.
import { type RefObject, useEffect, useState } from 'react';

/** An element is "unseen" until it first comes near the visible part of the page, and "near" or "away" after that. */
type ViewProximity = 'unseen' | 'near' | 'away';

const MARGIN = '200px 0px';

export function useViewProximity(element: RefObject<Element | null>): ViewProximity {
  const [proximity, setProximity] = useState<ViewProximity>('unseen');
  useEffect(() => {
    const observer = new IntersectionObserver(
      (entries) => {
        const isNear = entries.at(-1)!.isIntersecting;
        setProximity((last) => (isNear ? 'near' : last === 'unseen' ? last : 'away'));
      },
      // The first margin applies to the window, and the second one to the scroller around the element.
      { rootMargin: MARGIN, scrollMargin: MARGIN } as IntersectionObserverInit,
    );
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, [element]);
  return proximity;
}
