// How a conversation scrolls: it follows its end until the user scrolls up.
import { useCallback, useLayoutEffect, useRef, useState, type RefCallback } from 'react';
import type { WheelTurn } from './scrollIntent';
import { TailFollower } from './tailFollower';

export interface StickyScrollOptions {
  /** When one of these changes, the view follows the end of the conversation. */
  deps: readonly unknown[];
  /** Identifies the conversation; a different one opens at its end. */
  resetKey: string | undefined;
  /** Turns true when the user has sent something, and the view returns to the end. */
  awaitingResponse: boolean;
  /** Glides instead of jumping when the content grows a little. */
  smoothFollow: boolean;
  onOverflowChange?: (overflows: boolean) => void;
}

export interface ScrollControls {
  scroller: HTMLElement | null;
  showJumpToBottom: boolean;
  scrollToBottom(): void;
  /** Scrolls a part of the conversation to `inset` pixels below the top of the view. */
  jumpTo(part: Element, inset: number): void;
  /** Scrolls as if the wheel had been turned over the conversation. */
  turnWheel(event: WheelTurn): void;
}

/** Set `ref` on the scroller, whose children are the content. */
type StickyScroll = ScrollControls & { ref: RefCallback<HTMLElement> };

export function useStickyScroll(options: StickyScrollOptions): StickyScroll {
  const { deps, resetKey, awaitingResponse, smoothFollow, onOverflowChange } = options;
  const [scroller, ref] = useState<HTMLElement | null>(null);
  const follower = useRef<TailFollower>(null);
  const [showJumpToBottom, setShowJumpToBottom] = useState(false);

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
    follower.current.check(awaitingResponse, deps);
  });

  const scrollToBottom = useCallback(() => follower.current?.scrollToBottom(), []);
  const jumpTo = useCallback((part: Element, inset: number) => follower.current?.jumpTo(part, inset), []);
  const turnWheel = useCallback((event: WheelTurn) => follower.current?.turnWheel(event), []);
  return { ref, scroller, showJumpToBottom, scrollToBottom, jumpTo, turnWheel };
}
