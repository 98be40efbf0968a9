// Everything that differs from what git has, file by file.
import type { SessionMetaView } from '@/bridge/events';

export interface ChangesViewProps {
  session: SessionMetaView;
  /** Under which the panel keeps the session's tabs. */
  sessionId: string;
  /** Its tab shows. */
  active?: boolean;
}

export const ChangesView = ({ sessionId }: ChangesViewProps) => <p>{sessionId}</p>;
