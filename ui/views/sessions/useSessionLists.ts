// The stored sessions of a mode, as sidebars list them.
import { useCallback, useEffect, useMemo } from 'react';
import { useShallow } from 'zustand/react/shallow';
import type { SessionMetaView } from '@/bridge/events';
import type { SessionScope } from '@/shared/types/session';
import { withoutWords } from '@/ui/foundation/errorMessage';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { BULK_ERROR_KEY, useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { EMPTY_SESSIONS } from '@/ui/foundation/stores/sessionLists';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';

function loadProjects(): void {
  const loading = useProjectStore.getState().loadProjects();
  loading.catch((error: unknown) => console.error('[useProjects] loadProjects failed:', withoutWords(error)));
}

export function useProjects() {
  const projects = useProjectStore((state) => state.projects);
  const loading = useProjectStore((state) => state.loading);
  useEffect(loadProjects, []);
  return { projects, loading };
}

const inMode = (sessions: readonly SessionMetaView[], mode: SessionScope): readonly SessionMetaView[] => {
  const own = sessions.filter(({ scope }) => scope === mode);
  return own.length === 0 ? EMPTY_SESSIONS : own;
};

/** Those of one project, or with `allProjectIds`, which may be empty, of every project. */
export function useSessions(projectId: string | undefined, mode: SessionScope, allProjectIds?: readonly string[]) {
  const isBulk = allProjectIds !== undefined;
  const sessions = useSessionDataStore(
    useShallow(({ sessionsByProject }) =>
      inMode(
        isBulk ? Object.values(sessionsByProject).flat() : (sessionsByProject[projectId ?? ''] ?? EMPTY_SESSIONS),
        mode,
      ),
    ),
  );
  const loading = useSessionDataStore(({ loadingAllSessions, loadingSessions }) =>
    isBulk ? loadingAllSessions : !!loadingSessions[projectId ?? ''],
  );
  const projectIds = allProjectIds?.join() ?? projectId;
  useEffect(() => {
    const { loadAllSessions, loadSessions } = useSessionDataStore.getState();
    if (isBulk) void loadAllSessions();
    else if (projectId) void loadSessions(projectId);
  }, [isBulk, projectId, projectIds]);
  return { sessions, loading };
}

/** Those that the project filter lets through, and how their loading went. */
export function useScopedSessions(mode: SessionScope, { allProjects = false } = {}) {
  const { projects } = useProjects();
  const filter = useSessionUiStore((state) => state.activeProject);
  const projectId = filter.view === 'project' && !allProjects ? filter.projectId : undefined;
  const allProjectIds = useMemo(
    () => (projectId === undefined ? projects.flatMap(({ id }) => id || []) : undefined),
    [projectId, projects],
  );
  const { sessions, loading } = useSessions(projectId, mode, allProjectIds);
  const error = useSessionDataStore((state) => state.sessionListError[projectId ?? BULK_ERROR_KEY] ?? null);
  const retry = useCallback(() => {
    // What kept the sessions from being listed kept the projects too.
    loadProjects();
    const { loadAllSessions, loadSessions } = useSessionDataStore.getState();
    void (projectId === undefined ? loadAllSessions() : loadSessions(projectId));
  }, [projectId]);
  return { sessions, loading, projects, error, retry };
}
