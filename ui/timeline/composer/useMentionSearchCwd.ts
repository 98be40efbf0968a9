// The folder in which a conversation's file mentions are searched.
import { isRemoteSession } from '@/shared/types/session';
import { localCwd } from '@/shared/utils/sessions';
import { useSessionScope, useSessionStore } from '@/ui/foundation/session/modeSession';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';

/**
 * The active session's own folder; until it has one, that of the project which the sidebar shows. A remote session has a
 * copy of its project, whose files are told from the same place.
 */
export function useMentionSearchCwd(): string | undefined {
  const scope = useSessionScope();
  const session = useSessionStore(({ activeSessionId, tabs, savedSessions }) => {
    const isActive = ({ id }: { id: string }) => id === activeSessionId;
    return tabs.find(isActive) ?? savedSessions.find(isActive);
  });
  const shownProjectId = useSessionUiStore(({ activeProject }) =>
    scope !== 'chat' && activeProject.view === 'project' ? activeProject.projectId : undefined,
  );
  const projectId = isRemoteSession(session) ? session?.projectId : shownProjectId;
  const folder = useProjectStore(({ projects }) => projects.find(({ id }) => id === projectId)?.folderPath);
  return localCwd(session)?.trim() || folder?.trim() || undefined;
}
