// The project in which a new session starts: the user's choice in the composer, or else the project that the lists
// show.
import { z } from 'zod';
import { create } from 'zustand';
import { HOME_PROJECT_ID, type Project } from '@/shared/types/project';
import type { SessionScope } from '@/shared/types/session';
import { streamStoreForScope } from '@/ui/foundation/session/sessionStores';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { type ActiveProjectView, isSameProjectState, useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { keepStored, readStored } from '@/ui/foundation/storedRecord';
import { projectIdsWithDraft } from '../composeDraft';

const STORAGE_KEY = 'vexel-launch-projects';
const lastPicks = readStored(STORAGE_KEY, z.record(z.string(), z.string())) ?? {};

/** After a restart, the composer opens a project with an unsent draft, which would otherwise stay hidden. */
function firstPick(scope: SessionScope): string | undefined {
  const unsent = projectIdsWithDraft(streamStoreForScope(scope).getState());
  return unsent.find((id) => id === lastPicks[scope]) ?? unsent[0];
}

/** For each mode, the project that the user chose or typed for. Changing the filter of the session lists resets it. */
const usePicks = create<Partial<Record<SessionScope, string>>>()(() => ({
  code: firstPick('code'),
  design: firstPick('design'),
}));
usePicks.subscribe((picks) => keepStored(STORAGE_KEY, picks));
useSessionUiStore.subscribe(({ activeProject }, before) => {
  if (!isSameProjectState(activeProject, before.activeProject)) usePicks.setState({}, true);
});

function defaultProjectId(projects: readonly Project[], filter: ActiveProjectView): string {
  const shown = filter.view === 'project' && projects.find(({ id }) => id === filter.projectId);
  const project = shown || projects.find(({ isDefault }) => !isDefault);
  return project && !project.isDefault ? project.id : HOME_PROJECT_ID;
}

export const isLaunchProject = (projects: readonly Project[], projectId: string): boolean =>
  projectId === HOME_PROJECT_ID || projects.some(({ id }) => id === projectId);

const launchProjectId = (pick: string | undefined, projects: readonly Project[], filter: ActiveProjectView): string =>
  pick !== undefined && isLaunchProject(projects, pick) ? pick : defaultProjectId(projects, filter);

/** The project that `useLaunchProject` would return now. */
export const currentLaunchProjectId = (scope: SessionScope): string =>
  launchProjectId(
    usePicks.getState()[scope],
    useProjectStore.getState().projects,
    useSessionUiStore.getState().activeProject,
  );

export function useLaunchProject(scope: SessionScope) {
  const filter = useSessionUiStore((state) => state.activeProject);
  const projects = useProjectStore((state) => state.projects);
  const pick = usePicks((picks) => picks[scope]);
  const projectId = launchProjectId(pick, projects, filter);
  const project = projects.find(({ id, isDefault }) => id === projectId && !isDefault);
  return {
    projects,
    projectId,
    name: project?.name,
    /** Undefined for the default project, whose sessions work in the user's home. */
    folderPath: project?.folderPath.trim() || undefined,
    pick(id: string) {
      if (id !== pick) usePicks.setState({ [scope]: id });
    },
  };
}

/** Returns the stored project for a choice. The default project is created when it is first needed. */
export async function getProjectStateForTask(projectId = HOME_PROJECT_ID) {
  const project =
    projectId === HOME_PROJECT_ID ? await useProjectStore.getState().createDefaultProject() : { id: projectId };
  return { view: 'project', projectId: project.id } as const;
}
