// The folder that a session's panels show.
import { useEffect, useRef } from 'react';
import { isRemoteSession, type SessionMeta } from '@/shared/types/session';
import { localCwd } from '@/shared/utils/sessions';
import { loggableError } from '@/ui/foundation/errorMessage';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';

type PlacedSession = Partial<Pick<SessionMeta, 'cwd' | 'environment' | 'projectId' | 'isWorktree'>>;

/**
 * Returns the session's own folder, or else its project's. A session whose worktree doesn't exist yet has no folder,
 * and a session in a remote workspace never has one on this machine.
 */
export function useWorktreeCwd(session: PlacedSession | undefined): { cwd: string | null; loading: boolean } {
  const own = localCwd(session)?.trim();
  const hasProjects = useProjectStore(({ projects }) => projects.length > 0);
  const isLoading = useProjectStore((state) => state.loading);
  const folder = useProjectStore(({ projects }) =>
    session?.isWorktree || isRemoteSession(session)
      ? undefined
      : projects.find(({ id }) => id === session?.projectId)?.folderPath.trim(),
  );

  const hasAsked = useRef(false);
  useEffect(() => {
    if (own || hasProjects || isLoading || hasAsked.current) return;
    hasAsked.current = true;
    useProjectStore
      .getState()
      .loadProjects()
      .catch((error: unknown) => console.error('[useWorktreeCwd] loadProjects failed:', loggableError(error)));
  }, [own, hasProjects, isLoading]);

  const cwd = own || folder || null;
  return { cwd, loading: cwd === null && !hasProjects && isLoading };
}
