// Sets the project filter to the project of the session that the user opens in the sidebar.
import { useCallback, useEffect, useRef } from 'react';
import type { SessionMeta } from '@/shared/types/session';
import { isProjectGroupSectionKey } from '@/shared/utils/projects';
import { useCodeSessionStore } from '@/ui/foundation/session/sessionStore';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';

const isListed = (projectId: string): boolean => useProjectStore.getState().projects.some(({ id }) => id === projectId);

export function useProjectActivation() {
  /** A session that was opened before its project was listed. */
  const pending = useRef<SessionMeta>(undefined);
  const projects = useProjectStore((state) => state.projects);
  const loaded = useProjectStore((state) => state.loaded);
  const activeSessionId = useCodeSessionStore((state) => state.activeSessionId);

  const activateProject = useCallback((projectId: string) => {
    pending.current = undefined;
    useSessionUiStore.getState().setActiveProject({ view: 'project', projectId });
  }, []);

  useEffect(() => {
    if (!pending.current) return;
    const { id, projectId } = pending.current;
    if (activeSessionId === id && isListed(projectId)) activateProject(projectId);
    else if (activeSessionId !== id || loaded) pending.current = undefined;
  }, [activeSessionId, projects, loaded, activateProject]);

  /** Ignores sessions from the archive, and sessions whose project no longer exists. */
  const activateProjectOf = useCallback(
    (session: SessionMeta, sectionKey: string) => {
      const { projectId } = session;
      pending.current = undefined;
      if (!isProjectGroupSectionKey(sectionKey) || !projectId) return;
      if (isListed(projectId)) activateProject(projectId);
      else if (!useProjectStore.getState().loaded) pending.current = session;
    },
    [activateProject],
  );
  return { activateProject, activateProjectOf };
}
