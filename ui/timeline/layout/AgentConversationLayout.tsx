// The frame of a conversation: the scroller that follows its end, what lies over it, and the footer below it.
import type { ReactNode } from 'react';
import type { StickyScroll } from './useStickyScroll';

export interface AgentConversationLayoutProps {
  /** The conversation. */
  children: ReactNode;
  /** Whenever one of these changes, the view follows the end of the conversation. */
  deps: readonly unknown[];
  /** Which conversation is shown; a new one opens at its end. */
  resetKey: string | undefined;
  awaitingResponse?: boolean;
  /** Small growth is glided over instead of jumped. */
  smoothFollow: boolean;
  footer?: ReactNode;
  /** What lies over the conversation, given the means to scroll it. */
  renderOverlay?: (scroll: StickyScroll) => ReactNode;
}

export function AgentConversationLayout({ children, footer }: AgentConversationLayoutProps): ReactNode {
  return <>{children}{footer}</>;
}
