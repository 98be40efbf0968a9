// Tracks whether a box has more content above or below its visible part. The style sheet fades those edges, using the
// attributes `data-scroll-top` and `data-scroll-bottom`.
import { useCallback, useRef, useState, type RefCallback } from 'react';

export interface ScrollShadow {
  top: boolean;
  bottom: boolean;
}

/** The attributes to set on the box. */
export const fadedEdges = ({ top, bottom }: ScrollShadow) => ({ 'data-scroll-top': top, 'data-scroll-bottom': bottom });

const NONE: ScrollShadow = { top: false, bottom: false };

const read = ({ scrollTop, clientHeight, scrollHeight }: HTMLElement): ScrollShadow => ({
  top: scrollTop > 1,
  bottom: scrollTop + clientHeight < scrollHeight - 1,
});

/** Set `ref` on the box. It also passes the element to `also`, which must stay the same function. `box` contains it. */
export function useScrollShadow<E extends HTMLElement = HTMLDivElement>(also?: RefCallback<HTMLElement>) {
  const [state, setState] = useState(NONE);
  const box = useRef<E>(null);

  const ref = useCallback(
    (element: E | null) => {
      box.current = element;
      if (!element) return undefined;
      const update = () => {
        const now = read(element);
        setState((before) => (before.top === now.top && before.bottom === now.bottom ? before : now));
      };
      element.addEventListener('scroll', update, { passive: true });
      // This also reports the initial size.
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
  return { ref, state, box };
}
