// The rows of the session on screen, or what stands in for them while there are none.
import type { ReactNode } from 'react';

export interface MessageListProps {
  pinUserMessages?: boolean;
}

export function MessageList(_props: MessageListProps): ReactNode {
  return null;
}
