// The user's projects, as the main process stores them.
import { create } from 'zustand';
import type { MainEvent } from '@/bridge/events';
import type { CreateProjectInput, Project } from '@/shared/types/project';
import { loggableError } from '../errorMessage';
import { ipc } from '../ipc';

/** The name of the project for everything that belongs to no other project. */
export const DEFAULT_PROJECT_NAME = 'Home';

interface ProjectState {
  /** In the order in which they are stored. */
  projects: readonly Project[];
  defaultProject: Project | undefined;
  loading: boolean;
  /** Whether the projects have been read at least once. */
  loaded: boolean;

  loadProjects(): Promise<void>;
  createDefaultProject(): Promise<Project>;
  createProject(input: Pick<CreateProjectInput, 'name' | 'repository' | 'folderPath'>): Promise<Project>;
  renameProject(id: string, name: string): Promise<Project>;
  deleteProject(id: string): Promise<void>;
  applyEvent(event: MainEvent): void;
}

/** The list may have been read again, and may already contain the project, before the reply to its creation arrives. */
const withProject = (projects: readonly Project[], project: Project): readonly Project[] =>
  projects.some(({ id }) => id === project.id)
    ? projects.map((known) => (known.id === project.id ? project : known))
    : [...projects, project];

let latestLoad = 0;

export const useProjectStore = create<ProjectState>()((set, get) => ({
  projects: [],
  defaultProject: undefined,
  loading: false,
  loaded: false,

  async loadProjects() {
    const load = ++latestLoad;
    set({ loading: true });
    try {
      const projects = await ipc.listProjects();
      if (load !== latestLoad) return;
      set({ projects, defaultProject: projects.find(({ isDefault }) => isDefault), loading: false, loaded: true });
    } catch (error) {
      if (load === latestLoad) set({ loading: false });
      throw error;
    }
  },
  async createDefaultProject() {
    const known = get().defaultProject;
    if (known) return known;
    const defaultProject = await ipc.createProject({ name: DEFAULT_PROJECT_NAME, isDefault: true });
    set(({ projects }) => ({ projects: withProject(projects, defaultProject), defaultProject }));
    return defaultProject;
  },
  async createProject(input) {
    const project = await ipc.createProject(input);
    set(({ projects }) => ({ projects: withProject(projects, project) }));
    return project;
  },
  async renameProject(id, name) {
    const project = await ipc.renameProject(id, name);
    set(({ projects, defaultProject }) => ({
      projects: projects.map((known) => (known.id === id ? project : known)),
      defaultProject: defaultProject?.id === id ? project : defaultProject,
    }));
    return project;
  },
  async deleteProject(id) {
    await ipc.deleteProject(id);
    set(({ projects, defaultProject }) => ({
      projects: projects.filter((project) => project.id !== id),
      defaultProject: defaultProject?.id === id ? undefined : defaultProject,
    }));
  },
  applyEvent(event) {
    if (event.type !== 'projectsChanged') return;
    get()
      .loadProjects()
      .catch((error: unknown) => console.error('[projectStore] loadProjects failed:', loggableError(error)));
  },
}));
