// The conversation of the active session: its messages, and below them what waits for the user and the composer.
import type { ReactNode } from 'react';

export interface AgentTimelineViewProps {
  /** The prompt composer; it stands at the foot. Keep the element the same between renders. */
  composer?: ReactNode;
  /** A prompt stays at the top of the view while its part of the conversation is on screen. */
  pinUserMessages?: boolean;
}

export function AgentTimelineView({ composer }: AgentTimelineViewProps): ReactNode {
  return composer;
}
