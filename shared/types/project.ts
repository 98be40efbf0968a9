// A project: a named folder or repository that sessions work in.

/** The default project's id, even before that project has been created. */
export const HOME_PROJECT_ID = 'home';

export interface Project {
  /** Derived from the name when the project is created. Never changes. */
  id: string;
  name: string;
  /** Empty if there is none. */
  repository: string;
  /** The project's folder on disk; empty if there is none. */
  folderPath: string;
  /** Epoch milliseconds; 0 for old records without a time. */
  createdAt: number;
  updatedAt: number;
  instructions?: string;
  /** Absolute paths of files that the project's sessions receive as context. */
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
