// The folder in which a conversation's file mentions are searched.
import { localCwd } from '@/shared/utils/sessions';
import { useSessionScope, useSessionStore } from '@/ui/foundation/session/modeSession';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';

/** The active session's own folder; until it has one, that of the project which the sidebar shows. */
export function useMentionSearchCwd(): string | undefined {
  const scope = useSessionScope();
  const cwd = useSessionStore(({ activeSessionId, tabs, savedSessions }) => {
    const isActive = ({ id }: { id: string }) => id === activeSessionId;
    return localCwd(tabs.find(isActive) ?? savedSessions.find(isActive));
  });
  const projectId = useSessionUiStore(({ activeProject }) =>
    scope !== 'chat' && activeProject.view === 'project' ? activeProject.projectId : undefined,
  );
  const folder = useProjectStore(({ projects }) => projects.find(({ id }) => id === projectId)?.folderPath);
  return cwd?.trim() || folder?.trim() || undefined;
}
