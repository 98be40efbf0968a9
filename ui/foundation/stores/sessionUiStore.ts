// The project filter of the session lists.
import { create } from 'zustand';

/** Which projects' sessions the lists show, in every mode. */
export type ActiveProjectView = { view: 'all' } | { view: 'project'; projectId: string };

interface SessionUiState {
  activeProject: ActiveProjectView;
  setActiveProject(view: ActiveProjectView): void;
}

export const useSessionUiStore = create<SessionUiState>()((set) => ({
  activeProject: { view: 'all' },
  setActiveProject: (activeProject) => set({ activeProject }),
}));
