// The project filter of the session lists.
import { create } from 'zustand';

/** Which projects' sessions the lists show, in every mode. */
export type ActiveProjectView = { view: 'all' } | { view: 'project'; projectId: string };

interface SessionUiState {
  activeProject: ActiveProjectView;
  setActiveProject(view: ActiveProjectView): void;
  /** The lists of a single project show the one of the session on screen. */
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
