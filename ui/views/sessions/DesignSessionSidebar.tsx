// The sidebar of the design mode: its sessions and their archive.
import { memo, useMemo } from 'react';
import type { SessionMeta } from '@/shared/types/session';
import { sortSessionsPinnedFirst } from '@/shared/utils/sessionOrder';
import { useDesignSessionStore } from '@/ui/foundation/session/sessionStore';
import { ARCHIVE_SECTION, SessionHeader, SessionSidebar, type SidebarSection } from './SessionSidebar';
import { useSessionSidebar } from './useSessionSidebar';

const DESIGN_SECTIONS: SidebarSection[] = [{ key: 'chats', label: 'Chats' }, ARCHIVE_SECTION];

interface DesignSessionSidebarProps {
  /** The sessions of the chosen project. */
  sessions: readonly SessionMeta[];
}

export const DesignSessionSidebar = memo(function DesignSessionSidebar({ sessions }: DesignSessionSidebarProps) {
  const activeSessionId = useDesignSessionStore((state) => state.activeSessionId);
  const sidebarViewModel = useSessionSidebar(sessions);
  const { archivedSessions } = sidebarViewModel;
  const grouped = useMemo(
    () => ({
      chats: sortSessionsPinnedFirst(sessions.filter(({ archived }) => !archived)),
      archive: archivedSessions,
    }),
    [sessions, archivedSessions],
  );
  return (
    <SessionSidebar
      sections={DESIGN_SECTIONS}
      grouped={grouped}
      header={<SessionHeader label="New artifact" />}
      sidebarViewModel={sidebarViewModel}
      activeSessionId={activeSessionId}
    />
  );
});
