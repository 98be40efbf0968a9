// The panel beside a conversation: its tabs, and what the one in front shows.
import type { SessionMetaView } from '@/bridge/events';

export interface WorkPanelProps {
  session: SessionMetaView;
  sessionId: string;
  /** Begins the names under which widths are kept. */
  storageKeyPrefix: string;
}

export const WorkPanel = ({ sessionId }: WorkPanelProps) => <p>{sessionId}</p>;
