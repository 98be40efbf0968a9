// Small panes that follow their growing content, such as thoughts or a command's output.
import { useCallback, useEffect, useRef, type RefCallback } from 'react';

/** How close to the end, in pixels, still counts as being at the end. */
const SLACK = 2;

const toEnd = (element: HTMLElement): void => {
  element.scrollTop = element.scrollHeight;
};

/** Keeps the end of a small scrolling pane in view as its content changes, until the user scrolls away from it. */
export function useAutoScrollBottom(deps: readonly unknown[]): RefCallback<HTMLElement> {
  const pane = useRef<HTMLElement | null>(null);
  const userLeft = useRef(false);

  useEffect(() => {
    if (pane.current && !userLeft.current) toEnd(pane.current);
    // The caller's dependencies say when the content has changed.
    // oxlint-disable-next-line react/exhaustive-deps
  }, deps);

  return useCallback((element: HTMLElement | null) => {
    if (!element) return;
    pane.current = element;
    userLeft.current = false;
    toEnd(element);
    const onScroll = () => {
      userLeft.current = element.scrollTop + element.clientHeight < element.scrollHeight - SLACK;
    };
    element.addEventListener('scroll', onScroll, { passive: true });
    return () => {
      element.removeEventListener('scroll', onScroll);
      pane.current = null;
    };
  }, []);
}
