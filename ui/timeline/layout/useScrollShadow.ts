// Whether a box has more content above or below what it shows. The style sheet fades such an edge, by the attributes
// `data-scroll-top` and `data-scroll-bottom`.
import { useCallback, useState, type RefCallback } from 'react';

export interface ScrollShadow {
  top: boolean;
  bottom: boolean;
}

/** The attributes for the box. */
export const fadedEdges = ({ top, bottom }: ScrollShadow) => ({ 'data-scroll-top': top, 'data-scroll-bottom': bottom });

const NONE: ScrollShadow = { top: false, bottom: false };

const read = ({ scrollTop, clientHeight, scrollHeight }: HTMLElement): ScrollShadow => ({
  top: scrollTop > 1,
  bottom: scrollTop + clientHeight < scrollHeight - 1,
});

/** `ref` goes to the box; it hands the element on to `also`, which has to stay the same function. */
export function useScrollShadow<E extends HTMLElement = HTMLDivElement>(also?: RefCallback<HTMLElement>) {
  const [state, setState] = useState(NONE);

  const ref = useCallback(
    (element: E | null) => {
      if (!element) return undefined;
      const update = () => {
        const now = read(element);
        setState((before) => (before.top === now.top && before.bottom === now.bottom ? before : now));
      };
      element.addEventListener('scroll', update, { passive: true });
      // Reports the first size as well.
      const resizes = new ResizeObserver(update);
      resizes.observe(element);
      const release = also?.(element);
      return () => {
        element.removeEventListener('scroll', update);
        resizes.disconnect();
        release?.();
      };
    },
    [also],
  );
  return { ref, state };
}
