// Where to search for files that a prompt can mention, and how to write their paths.
import { isRemoteSession } from '@/shared/types/session';
import { localCwd } from '@/shared/utils/sessions';
import type { SuggestionOptions } from '@/ui/composer/editor/RichEditor';
import { useRepoInfo } from '@/ui/composer/launch/branches';
import { useSessionScope, useSessionStore } from '@/ui/foundation/session/modeSession';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useSessionEntry } from '@/ui/foundation/stores/sessionDataStore';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';

/**
 * Searches the active session's own folder or, until the session has one, the folder of the project in the sidebar. A
 * remote session has a copy of its project's whole repository, so the paths of its files start at the top of the
 * repository.
 */
export function useMentionPaths(): Pick<SuggestionOptions, 'fileSearchCwd' | 'filePrefix'> {
  const scope = useSessionScope();
  const session = useSessionEntry(useSessionStore((state) => state.activeSessionId));
  const shownProjectId = useSessionUiStore(({ activeProject }) =>
    scope !== 'chat' && activeProject.view === 'project' ? activeProject.projectId : undefined,
  );
  const isRemote = isRemoteSession(session);
  const projectId = isRemote ? session?.projectId : shownProjectId;
  const folder = useProjectStore(({ projects }) => projects.find(({ id }) => id === projectId)?.folderPath);
  const filePrefix = useRepoInfo(isRemote ? folder : undefined)?.prefix;
  return { fileSearchCwd: localCwd(session)?.trim() || folder?.trim() || undefined, filePrefix };
}
