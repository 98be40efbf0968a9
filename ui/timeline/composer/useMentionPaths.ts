// Where a conversation's file mentions are searched, and how they are named.
import { isRemoteSession } from '@/shared/types/session';
import { localCwd } from '@/shared/utils/sessions';
import type { SuggestionOptions } from '@/ui/composer/editor/RichEditor';
import { useRepoInfo } from '@/ui/composer/launch/branches';
import { useSessionScope, useSessionStore } from '@/ui/foundation/session/modeSession';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useSessionEntry } from '@/ui/foundation/stores/sessionDataStore';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';

/**
 * The active session's own folder; until it has one, that of the project which the sidebar shows. A remote session has a
 * copy of its project's whole repository, whose files are told from the same place.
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
