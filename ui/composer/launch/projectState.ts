// The project in which a new session starts: the user's pick in the composer, or else what the session lists show.
import { useState } from 'react';
import { HOME_PROJECT_ID, type Project } from '@/shared/types/project';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useSessionUiStore, type ActiveProjectView } from '@/ui/foundation/stores/sessionUiStore';

export const isSameProjectState = (a: ActiveProjectView, b: ActiveProjectView): boolean =>
  a.view === 'all' || b.view === 'all' ? a.view === b.view : a.projectId === b.projectId;

/** Holds until the lists show another project. */
function useExplicitProjectPick(filter: ActiveProjectView) {
  const [pick, setPick] = useState<string>();
  const [pickedUnder, setPickedUnder] = useState(filter);
  if (!isSameProjectState(pickedUnder, filter)) {
    setPickedUnder(filter);
    setPick(undefined);
  }
  return [pick, setPick] as const;
}

function defaultProjectId(projects: readonly Project[], filter: ActiveProjectView): string {
  const shown = filter.view === 'project' && projects.find(({ id }) => id === filter.projectId);
  const project = shown || projects.find(({ isDefault }) => !isDefault);
  return project && !project.isDefault ? project.id : HOME_PROJECT_ID;
}

export function useLaunchProject() {
  const filter = useSessionUiStore((state) => state.activeProject);
  const projects = useProjectStore((state) => state.projects);
  const [pick, setPick] = useExplicitProjectPick(filter);
  const projectId = pick ?? defaultProjectId(projects, filter);
  const project = projects.find(({ id, isDefault }) => id === projectId && !isDefault);
  /** None for the default project: its sessions work in the user's home. */
  const folderPath = project?.folderPath.trim() || undefined;
  return { projects, projectId, folderPath, setPick };
}

/** The stored project that a choice stands for. The default one is made when it is first needed. */
export async function getProjectStateForTask(projectId = HOME_PROJECT_ID) {
  const project =
    projectId === HOME_PROJECT_ID ? await useProjectStore.getState().createDefaultProject() : { id: projectId };
  return { view: 'project', projectId: project.id } as const;
}
