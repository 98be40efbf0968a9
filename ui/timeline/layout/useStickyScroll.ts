// How a conversation scrolls: it follows its end until the user reads further up.
import { useCallback, useLayoutEffect, useRef, useState, type RefCallback } from 'react';
import { TailFollower } from './tailFollower';

export interface StickyScrollOptions {
  /** Whenever one of these changes, the view follows the end of the conversation. */
  deps: readonly unknown[];
  /** Which conversation is shown; a new one opens at its end. */
  resetKey: string | undefined;
  /** When it turns true the user has sent something, and the view returns to the end. */
  awaitingResponse: boolean;
  /** Small growth is glided over instead of jumped. */
  smoothFollow: boolean;
  /** The beginning of the conversation is still to come. */
  growsAbove?: boolean;
  onOverflowChange?: (overflows: boolean) => void;
}

export interface ScrollControls {
  scroller: HTMLElement | null;
  showJumpToBottom: boolean;
  scrollToBottom(): void;
  /** Shows a part of the conversation, so many pixels below the top of the view. */
  jumpTo(part: Element, inset: number): void;
}

/** `ref` goes to the scroller, whose children are the content. */
type StickyScroll = ScrollControls & { ref: RefCallback<HTMLElement> };

export function useStickyScroll(options: StickyScrollOptions): StickyScroll {
  const { deps, resetKey, awaitingResponse, smoothFollow, growsAbove = false, onOverflowChange } = options;
  const [scroller, ref] = useState<HTMLElement | null>(null);
  const follower = useRef<TailFollower>(null);
  const [showJumpToBottom, setShowJumpToBottom] = useState(false);
  const [shownKey, setShownKey] = useState(resetKey);
  if (shownKey !== resetKey) {
    setShownKey(resetKey);
    setShowJumpToBottom(false);
  }

  useLayoutEffect(() => {
    if (!scroller) return undefined;
    const current = new TailFollower(scroller, {
      onFarFromEnd: setShowJumpToBottom,
      onOverflow: (overflows) => onOverflowChange?.(overflows),
    });
    follower.current = current;
    return () => current.dispose();
  }, [scroller, resetKey, onOverflowChange]);

  useLayoutEffect(() => {
    if (!follower.current) return;
    follower.current.smooth = smoothFollow;
    follower.current.growsAbove = growsAbove;
    follower.current.check(awaitingResponse, deps);
  });

  const scrollToBottom = useCallback(() => follower.current?.scrollToBottom(), []);
  const jumpTo = useCallback((part: Element, inset: number) => follower.current?.jumpTo(part, inset), []);
  return { ref, scroller, showJumpToBottom, scrollToBottom, jumpTo };
}
