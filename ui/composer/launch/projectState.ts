// The project in which a new session starts: the one that the user worked in or chose last, or else the project that the
// lists show.
import { z } from 'zod';
import { create } from 'zustand';
import { HOME_PROJECT_ID, type Project } from '@/shared/types/project';
import type { SessionScope } from '@/shared/types/session';
import { newSessionDraftId } from '@/ui/foundation/session/drafts';
import { hasDraft } from '@/ui/foundation/session/sessionRecord';
import { streamStoreForScope } from '@/ui/foundation/session/sessionStores';
import type { SessionStoreValues } from '@/ui/foundation/session/types';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { findSessionByAnyId } from '@/ui/foundation/stores/sessionDataStore';
import { isSameProjectState, useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { keepStored, readStored } from '@/ui/foundation/storedRecord';

const STORAGE_KEY = 'vexel-launch-projects';
const lastPicks = readStored(STORAGE_KEY, z.record(z.string(), z.string())) ?? {};

/** The projects with an unsent draft. */
export function projectIdsWithDraft({ scope, sessions }: SessionStoreValues): readonly string[] {
  const beginning = newSessionDraftId(scope, '');
  return Object.values(sessions).flatMap((session) =>
    session.sessionId.startsWith(beginning) && hasDraft(session) ? session.sessionId.slice(beginning.length) : [],
  );
}

/** After a restart, the composer opens its last project if it has an unsent draft. */
const firstPick = (scope: SessionScope): string | undefined =>
  projectIdsWithDraft(streamStoreForScope(scope).getState()).find((id) => id === lastPicks[scope]);

/** For each mode, the project of its new session. Changing the filter of the session lists resets it. */
const usePicks = create<Partial<Record<SessionScope, string>>>()(() => ({
  code: firstPick('code'),
  design: firstPick('design'),
}));
usePicks.subscribe((picks) => keepStored(STORAGE_KEY, picks));
useSessionUiStore.subscribe(({ activeProject }, { activeProject: before }) => {
  // If the lists' project was deleted, the user hasn't chosen another one and may be typing.
  const isDeleted =
    before.view === 'project' && !isLaunchProject(useProjectStore.getState().projects, before.projectId);
  if (!isDeleted && !isSameProjectState(activeProject, before)) usePicks.setState({}, true);
});

/** Shows the composer for a new session in the given project, or else in that of the session on screen. */
export function startComposing(scope: SessionScope, projectId?: string): void {
  const state = streamStoreForScope(scope).getState();
  const pick = projectId ?? findSessionByAnyId(state.activeSessionId)?.projectId;
  if (pick) usePicks.setState({ [scope]: pick });
  state.startComposingNew();
}

export const isLaunchProject = (projects: readonly Project[], projectId: string): boolean =>
  projectId === HOME_PROJECT_ID || projects.some(({ id }) => id === projectId);

/** Chats have no project. */
export function currentLaunchProjectId(scope: SessionScope): string | undefined {
  if (scope === 'chat') return undefined;
  const { projects } = useProjectStore.getState();
  const { activeProject: filter } = useSessionUiStore.getState();
  const wanted = [usePicks.getState()[scope], filter.view === 'project' && filter.projectId];
  const known = wanted.find((id) => id && isLaunchProject(projects, id));
  const project = projects.find(({ id, isDefault }) => (known ? id === known : !isDefault));
  return project && !project.isDefault ? project.id : HOME_PROJECT_ID;
}

export function useLaunchProject(scope: SessionScope) {
  const projects = useProjectStore((state) => state.projects);
  const picks = usePicks();
  // The project depends on the filter too.
  useSessionUiStore((state) => state.activeProject);
  const selectedProjectId = currentLaunchProjectId(scope);
  const project = projects.find(({ id, isDefault }) => id === selectedProjectId && !isDefault);
  return {
    projects,
    /** A project's id, or `HOME_PROJECT_ID`. Chats have none. */
    selectedProjectId,
    name: project?.name,
    /** Undefined for the default project, whose sessions work in the user's home. */
    folderPath: project?.folderPath.trim() || undefined,
    pick(id: string | undefined) {
      if (id !== picks[scope]) usePicks.setState({ [scope]: id });
    },
    /** The project that was chosen or typed for last, even if it has been deleted since. */
    lastPick: picks[scope],
  };
}

/** Returns the stored project for a choice. The default project is created when it is first needed. */
export async function getProjectStateForTask(projectId = HOME_PROJECT_ID) {
  const project =
    projectId === HOME_PROJECT_ID ? await useProjectStore.getState().createDefaultProject() : { id: projectId };
  return { view: 'project', projectId: project.id } as const;
}
