// Chooses the code session to show.
import { useCallback, useMemo } from 'react';
import type { Project } from '@/shared/types/project';
import type { SessionMeta } from '@/shared/types/session';
import { projectOrderKey } from '@/shared/utils/projects';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { filterSessionsByProject } from '@/ui/foundation/stores/sessionLists';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { useShownSession } from '../sessions/useShownSession';
import { pickFirstCodeProjectSession } from './projectGroups';

export interface CodeSessions {
  projects: readonly Project[];
  /** The sessions of all projects. */
  sessions: readonly SessionMeta[];
}

export function useShownCodeSession({ projects, sessions }: CodeSessions) {
  const activeProject = useSessionUiStore((state) => state.activeProject);
  const visible = useMemo(() => filterSessionsByProject(sessions, activeProject), [sessions, activeProject]);
  const pickFirst = useCallback(
    (candidates: readonly SessionMeta[]) => pickFirstCodeProjectSession(projects, candidates),
    [projects],
  );
  const isListed = useSessionDataStore((state) => state.isListed);
  return useShownSession('code', visible, {
    pickFirst,
    isListed,
    projectOrderKey: projectOrderKey(projects),
    availableSessions: sessions,
  });
}
