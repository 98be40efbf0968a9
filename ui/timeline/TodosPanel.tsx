// The agent's task list for one session: a header that names the current task, and the whole list on demand.
import type { ReactNode } from 'react';

export interface TodosPanelProps {
  /** By default the session on screen. */
  sessionId?: string;
  /** Folds the list instead of the session's own setting. */
  collapsed?: boolean;
  /** Gets the new state at a click; the session's own setting then stays. */
  onCollapsedChange?: (collapsed: boolean) => void;
}

export function TodosPanel(_props: TodosPanelProps): ReactNode {
  return null;
}
