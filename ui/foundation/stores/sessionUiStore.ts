// The project filter of the session lists.
import { create } from 'zustand';
import type { SessionScope } from '@/shared/types/session';
import { useUiStore } from './uiStore';

/** The projects whose sessions are listed, in every mode. */
export type ActiveProjectView = { view: 'all' } | { view: 'project'; projectId: string };

export const isSameProjectState = (a: ActiveProjectView, b: ActiveProjectView): boolean =>
  a.view === 'all' || b.view === 'all' ? a.view === b.view : a.projectId === b.projectId;

interface SessionUiState {
  activeProject: ActiveProjectView;
  setActiveProject(view: ActiveProjectView): void;
  /** Call this with the project of a session that a mode selects. If the lists show another one, they switch to it. */
  followProject(scope: SessionScope, projectId: string): void;
}

export const useSessionUiStore = create<SessionUiState>()((set, get) => ({
  activeProject: { view: 'all' },
  setActiveProject: (activeProject) => set({ activeProject }),
  followProject(scope, projectId) {
    const { activeProject, setActiveProject } = get();
    // Another mode may be on screen by now. A new filter would replace the session that the user is working in.
    if (useUiStore.getState().activeAppMode !== scope || activeProject.view === 'all') return;
    if (activeProject.projectId !== projectId) setActiveProject({ view: 'project', projectId });
  },
}));
