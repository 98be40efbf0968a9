// Deletes a project from the code mode, and sees to it that something else is on screen then.
import { useCodeSessionStore } from '@/ui/foundation/session/sessionStore';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { openSession } from '../sessions/openSession';
import { pickFirstCodeProjectSession } from './projectGroups';

/** Fails when the project could not be deleted; nothing on screen has changed then. */
export async function removeProject(projectId: string): Promise<void> {
  const isShown = () => {
    const { activeProject } = useSessionUiStore.getState();
    return activeProject.view === 'project' && activeProject.projectId === projectId;
  };
  const wasShown = isShown();
  await useProjectStore.getState().deleteProject(projectId);
  // The filter may have followed the new list of projects already, or the user has chosen another one.
  if (!wasShown) return;
  if (isShown()) useSessionUiStore.getState().setActiveProject({ view: 'all' });
  const { sessions } = useSessionDataStore.getState();
  // The news that its sessions are gone may still be on its way.
  const remaining = sessions.filter((session) => session.scope === 'code' && session.projectId !== projectId);
  const { activeSessionId } = useCodeSessionStore.getState();
  if (remaining.some(({ id }) => id === activeSessionId)) return;
  const first = pickFirstCodeProjectSession(useProjectStore.getState().projects, remaining);
  if (first) await openSession('code', first.id);
}
