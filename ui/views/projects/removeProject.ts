// Deletes a project with its sessions. If one of them was on screen, its mode chooses another session by itself.
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';

/** Rejects if the project could not be deleted. Nothing on screen changes then. */
export async function removeProject(projectId: string): Promise<void> {
  await useProjectStore.getState().deleteProject(projectId);
  const { activeProject, setActiveProject } = useSessionUiStore.getState();
  if (activeProject.view === 'project' && activeProject.projectId === projectId) setActiveProject({ view: 'all' });
}
