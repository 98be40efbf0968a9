// The folder of the project that a session belongs to.
import type { ProjectStore } from '@/main/sessions/projectStore';

/** Nothing for an unknown project, and for one without a folder. */
export async function projectFolder(
  projectStore: Pick<ProjectStore, 'listProjects'>,
  projectId: string | undefined,
): Promise<string | undefined> {
  if (!projectId) return undefined;
  const projects = await projectStore.listProjects();
  return projects.find(({ id }) => id === projectId)?.folderPath?.trim() || undefined;
}
