// Deletes a project in the code mode. If it was the chosen project, another session is shown.
import { useCodeSessionStore } from '@/ui/foundation/session/sessionStore';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { openSession } from '../sessions/openSession';
import { pickFirstCodeProjectSession } from './projectGroups';

/** Rejects if the project could not be deleted. Nothing on screen changes then. */
export async function removeProject(projectId: string): Promise<void> {
  const isShown = () => {
    const { activeProject } = useSessionUiStore.getState();
    return activeProject.view === 'project' && activeProject.projectId === projectId;
  };
  const wasShown = isShown();
  await useProjectStore.getState().deleteProject(projectId);
  if (!wasShown) return;
  // The new list of projects may already have reset the filter, or the user may have chosen another project.
  if (isShown()) useSessionUiStore.getState().setActiveProject({ view: 'all' });
  const { sessions } = useSessionDataStore.getState();
  // The event that removes its sessions may not have arrived yet.
  const remaining = sessions.filter((session) => session.scope === 'code' && session.projectId !== projectId);
  const { activeSessionId } = useCodeSessionStore.getState();
  if (remaining.some(({ id }) => id === activeSessionId)) return;
  const first = pickFirstCodeProjectSession(useProjectStore.getState().projects, remaining);
  if (first) await openSession('code', first.id);
}
