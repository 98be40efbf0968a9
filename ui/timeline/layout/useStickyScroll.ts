// How a conversation scrolls: it follows its end until the user reads further up.
import type { RefObject } from 'react';

export interface StickyScroll {
  /** Goes to the scroller, whose first child is the content. */
  ref: RefObject<HTMLDivElement | null>;
  showJumpToBottom: boolean;
  scrollToBottom(): void;
  /** To call before scrolling away from the end on the user's behalf. */
  leaveTail(): void;
}
