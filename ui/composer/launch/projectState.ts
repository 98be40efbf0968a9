// The project in which a new session starts: the user's pick in the composer, or else what the session lists show.
import { HOME_PROJECT_ID, type Project } from '@/shared/types/project';
import type { SessionScope } from '@/shared/types/session';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useSessionUiStore, type ActiveProjectView } from '@/ui/foundation/stores/sessionUiStore';
import { choose, type Choices, currentChoices, useChoices } from '../composeDraft';

export const isSameProjectState = (a: ActiveProjectView, b: ActiveProjectView): boolean =>
  a.view === 'all' || b.view === 'all' ? a.view === b.view : a.projectId === b.projectId;

function defaultProjectId(projects: readonly Project[], filter: ActiveProjectView): string {
  const shown = filter.view === 'project' && projects.find(({ id }) => id === filter.projectId);
  const project = shown || projects.find(({ isDefault }) => !isDefault);
  return project && !project.isDefault ? project.id : HOME_PROJECT_ID;
}

export const isLaunchProject = (projects: readonly Project[], projectId: string): boolean =>
  projectId === HOME_PROJECT_ID || projects.some(({ id }) => id === projectId);

const pickedProjectId = (
  { project: pick }: Choices,
  projects: readonly Project[],
  filter: ActiveProjectView,
): string | undefined =>
  pick && isSameProjectState(pick.pickedUnder, filter) && isLaunchProject(projects, pick.id) ? pick.id : undefined;

/** What `useLaunchProject` would choose at this moment. */
export function currentLaunchProjectId(scope: SessionScope): string {
  const filter = useSessionUiStore.getState().activeProject;
  const { projects } = useProjectStore.getState();
  return pickedProjectId(currentChoices(scope), projects, filter) ?? defaultProjectId(projects, filter);
}

export function useLaunchProject(scope: SessionScope) {
  const filter = useSessionUiStore((state) => state.activeProject);
  const projects = useProjectStore((state) => state.projects);
  const picked = pickedProjectId(useChoices(scope), projects, filter);
  const projectId = picked ?? defaultProjectId(projects, filter);
  const project = projects.find(({ id, isDefault }) => id === projectId && !isDefault);
  return {
    projects,
    projectId,
    name: project?.name,
    /** None for the default project: its sessions work in the user's home. */
    folderPath: project?.folderPath.trim() || undefined,
    pick(id: string) {
      if (id !== picked) choose(scope, { project: { id, pickedUnder: filter } });
    },
  };
}

/** The stored project that a choice stands for. The default one is made when it is first needed. */
export async function getProjectStateForTask(projectId = HOME_PROJECT_ID) {
  const project =
    projectId === HOME_PROJECT_ID ? await useProjectStore.getState().createDefaultProject() : { id: projectId };
  return { view: 'project', projectId: project.id } as const;
}
