// A project: a named place where sessions work.

/** The default project's id, also before that project exists. */
export const HOME_PROJECT_ID = 'home';

export interface Project {
  /** Derived from the name at creation; never changes. */
  id: string;
  name: string;
  /** Empty for none. */
  repository: string;
  /** The project's folder on disk; empty for none. */
  folderPath: string;
  /** Epoch milliseconds; 0 for old records without one. */
  createdAt: number;
  updatedAt: number;
  instructions?: string;
  /** Absolute paths of files that the project's sessions get as context. */
  contextFiles?: string[];
  isDefault?: true;
}

export interface CreateProjectInput {
  name: string;
  isDefault?: boolean;
  repository?: string;
  folderPath?: string;
  instructions?: string;
  contextFiles?: string[];
}

export interface UpdateProjectPatch {
  name?: string;
  instructions?: string;
  contextFiles?: string[];
}
