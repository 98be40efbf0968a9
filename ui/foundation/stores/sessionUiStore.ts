// The project filter of the session lists.
import { create } from 'zustand';

/** The projects whose sessions are listed, in every mode. */
export type ActiveProjectView = { view: 'all' } | { view: 'project'; projectId: string };

export const isSameProjectState = (a: ActiveProjectView, b: ActiveProjectView): boolean =>
  a.view === 'all' || b.view === 'all' ? a.view === b.view : a.projectId === b.projectId;

interface SessionUiState {
  activeProject: ActiveProjectView;
  setActiveProject(view: ActiveProjectView): void;
  /** Call this with the project of the session on screen. If the lists show a different project, they switch to it. */
  followProject(projectId: string): void;
}

export const useSessionUiStore = create<SessionUiState>()((set) => ({
  activeProject: { view: 'all' },
  setActiveProject: (activeProject) => set({ activeProject }),
  followProject: (projectId) =>
    set(({ activeProject }) =>
      activeProject.view === 'all' || activeProject.projectId === projectId
        ? {}
        : { activeProject: { view: 'project', projectId } },
    ),
}));
