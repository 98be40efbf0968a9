// Finds the folder of the project that a session belongs to.
import type { ProjectStore } from '@/main/sessions/projectStore';

/** Returns `undefined` for an unknown project or a project without a folder. */
export async function projectFolder(
  projectStore: Pick<ProjectStore, 'listProjects'>,
  projectId: string | undefined,
): Promise<string | undefined> {
  if (!projectId) return undefined;
  const projects = await projectStore.listProjects();
  return projects.find(({ id }) => id === projectId)?.folderPath?.trim() || undefined;
}
