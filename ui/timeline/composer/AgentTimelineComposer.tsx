// The composer at the foot of a conversation.

export interface AgentTimelineComposerProps {
  placeholder?: string;
}

/** Bound to the active session of the mode on screen. */
export function AgentTimelineComposer(_props: AgentTimelineComposerProps) {
  return null;
}
