// Owns the projects file. The list of projects stays in memory after the first read, and changes run one at a time.
// Callers receive copies. They also notify the page of changes.
import fs from 'node:fs/promises';
import path from 'node:path';
import { atomicWriteJson } from '@/main/core/atomicWrite';
import { isEnoent, notStored } from '@/main/core/errors';
import { KeyedWriteQueue } from '@/main/core/keyedWriteQueue';
import { createLogger } from '@/main/core/logging';
import { makePrivateDir } from '@/main/core/privateFiles';
import {
  type CreateProjectInput,
  HOME_PROJECT_ID,
  type Project,
  type UpdateProjectPatch,
} from '@/shared/types/project';
import { isAbsolutePath } from '@/shared/utils/filePaths';
import { asNumber, asText, isRecord } from '@/shared/utils/unknownValues';
import { projectSlug } from './projectSlug';

const log = createLogger('projectStore');

export const PROJECTS_SCHEMA_VERSION = 2;

type RawProject = Record<string, unknown>;
type ProjectSetup = Pick<Project, 'instructions' | 'contextFiles'>;

/** Reads the file's content in its current or its first format. Returns undefined for anything else. */
function readForm(value: unknown): { version: number; projects: RawProject[] } | undefined {
  if (Array.isArray(value)) return { version: 1, projects: value.filter(isRecord) };
  if (!isRecord(value) || typeof value.version !== 'number' || !Array.isArray(value.projects)) return undefined;
  return { version: value.version, projects: value.projects.filter(isRecord) };
}

const cleanText = (text: string | undefined): string | undefined => text?.trim() || undefined;

function cleanPaths(paths: readonly string[] | undefined): string[] | undefined {
  const given = paths?.filter((file) => file.trim() !== '') ?? [];
  return given.length > 0 ? given : undefined;
}

function requireAbsolute(paths: readonly string[] | undefined): void {
  const relative = cleanPaths(paths)?.find((file) => !isAbsolutePath(file));
  if (relative !== undefined) throw new Error(`Context file path must be absolute: ${relative}`);
}

/** Returns the instructions and context files as a project stores them: empty values are left out. */
function cleanSetup(setup: ProjectSetup): ProjectSetup {
  const instructions = cleanText(setup.instructions);
  const contextFiles = cleanPaths(setup.contextFiles);
  return { ...(instructions && { instructions }), ...(contextFiles && { contextFiles }) };
}

/** Reads a project from a stored record of any version. */
function backfillLegacy(raw: RawProject): Project {
  const id = asText(raw.id) ?? '';
  const contextFiles = Array.isArray(raw.contextFiles)
    ? raw.contextFiles.filter((file): file is string => typeof file === 'string' && isAbsolutePath(file))
    : [];
  return {
    id,
    name: asText(raw.name) ?? id,
    repository: asText(raw.repository) ?? '',
    folderPath: asText(raw.folderPath) ?? asText(raw.repoPath) ?? '',
    createdAt: asNumber(raw.createdAt) ?? 0,
    updatedAt: asNumber(raw.updatedAt) ?? 0,
    ...cleanSetup({ instructions: asText(raw.instructions), contextFiles }),
    ...(raw.isDefault === true ? { isDefault: true } : {}),
  };
}

const copyRecord = (project: Project): Project => structuredClone(project);

const sameStringList = (a?: readonly string[], b?: readonly string[]): boolean =>
  a === b || (a?.length === b?.length && (a?.every((text, index) => text === b?.[index]) ?? false));

const sameSetup = (current: Project, next: Project): boolean =>
  current.name === next.name &&
  current.instructions === next.instructions &&
  sameStringList(current.contextFiles, next.contextFiles);

/** Returns what an existing project takes from a new one with the same name: only values that it lacks. */
function collisionUpgrades(existing: Project, input: CreateProjectInput): Partial<Project> {
  const folderPath = existing.folderPath ? undefined : cleanText(input.folderPath);
  return {
    ...(folderPath && { folderPath }),
    ...cleanSetup({
      instructions: existing.instructions ? undefined : input.instructions,
      contextFiles: existing.contextFiles ? undefined : input.contextFiles,
    }),
  };
}

export class ProjectStore {
  private cache: Promise<Project[]> | undefined;
  private readonly mutationQueue = new KeyedWriteQueue();
  private migrationRan = false;

  constructor(
    private readonly projectsFile: string,
    /** Receives a message for the user. */
    private readonly onUnreadable: (notice: string) => void = () => {},
  ) {}

  /** Runs after all earlier changes have settled, even if they failed. */
  private runMutation<T>(operation: () => Promise<T>): Promise<T> {
    return this.mutationQueue.enqueue(this.projectsFile, operation);
  }

  /** Parses the file. `value` is undefined if the file is missing or not JSON. Any other error is thrown. */
  private async readJson(): Promise<{ exists: boolean; value?: unknown }> {
    let stored: string;
    try {
      stored = await fs.readFile(this.projectsFile, 'utf8');
    } catch (error) {
      if (isEnoent(error)) return { exists: false };
      throw error;
    }
    try {
      return { exists: true, value: JSON.parse(stored) };
    } catch {
      return { exists: true };
    }
  }

  private async writeFile(projects: readonly (Project | RawProject)[]): Promise<void> {
    try {
      await makePrivateDir(path.dirname(this.projectsFile));
      await atomicWriteJson(this.projectsFile, { version: PROJECTS_SCHEMA_VERSION, projects });
    } catch (cause) {
      throw notStored('The projects', cause);
    }
  }

  private async writeAll(projects: Project[]): Promise<void> {
    await this.writeFile(projects);
    this.cache = Promise.resolve(projects);
  }

  /** The store's own records, read from the file once. Callers that come during the read share it. */
  private load(): Promise<Project[]> {
    if (!this.cache) {
      const loading = this.readProjectsFile();
      loading.catch(() => {
        if (this.cache === loading) this.cache = undefined;
      });
      this.cache = loading;
    }
    return this.cache;
  }

  private async readProjectsFile(): Promise<Project[]> {
    const { exists, value } = await this.readJson();
    const form = readForm(value);
    if (form) return form.projects.map(backfillLegacy);
    if (exists) await this.keepUnreadable();
    await this.writeFile([]);
    return [];
  }

  /** The user may still be able to repair a file that this version can't read, so it is never overwritten. */
  private async keepUnreadable(): Promise<void> {
    const { dir, name, ext } = path.parse(this.projectsFile);
    const kept = path.join(dir, `${name}.unreadable-${new Date().toISOString().replaceAll(':', '-')}${ext}`);
    await fs.rename(this.projectsFile, kept);
    log.error('The projects file could not be read. It was kept as', kept);
    this.onUnreadable(`The list of projects could not be read, so it starts empty. The old file was saved as ${kept}`);
  }

  async listProjects(): Promise<Project[]> {
    return (await this.load()).map(copyRecord);
  }

  /** Rewrites a file that has the first format. Runs once at startup, before anything lists projects. */
  async migrate(): Promise<void> {
    if (this.migrationRan) return;
    const form = readForm((await this.readJson()).value);
    if (form && form.version < PROJECTS_SCHEMA_VERSION) {
      await this.writeFile(
        form.projects.map(({ defaultBaseRef: _removed, ...project }) => {
          if (project.folderPath !== undefined) return project;
          const { repoPath, ...rest } = project;
          return { ...rest, folderPath: repoPath ?? '' };
        }),
      );
    }
    this.migrationRan = true;
  }

  /** If a project with this name exists, fills in what it lacks and returns it. */
  async createProject(input: CreateProjectInput): Promise<Project> {
    requireAbsolute(input.contextFiles);
    return this.runMutation(() => this.doCreateProject(input));
  }

  private async doCreateProject(input: CreateProjectInput): Promise<Project> {
    const projects = await this.load();
    const slug = input.isDefault ? HOME_PROJECT_ID : projectSlug(input.name);
    const name = input.name.trim() || slug;
    const existing = projects.find((project) =>
      input.isDefault
        ? project.id === HOME_PROJECT_ID
        : project.id !== HOME_PROJECT_ID && project.name.normalize() === name.normalize(),
    );
    const now = Date.now();
    if (existing) {
      const upgrades = collisionUpgrades(existing, input);
      if (Object.keys(upgrades).length === 0) return copyRecord(existing);
      return this.replace(projects, { ...existing, ...upgrades, updatedAt: now });
    }
    const project: Project = {
      id: freeId(projects, slug),
      name,
      repository: !input.repository || input.repository === 'none' ? '' : input.repository,
      folderPath: input.folderPath?.trim() ?? '',
      createdAt: now,
      updatedAt: now,
      ...cleanSetup(input),
      ...(input.isDefault ? { isDefault: true } : {}),
    };
    await this.writeAll([...projects, project]);
    return copyRecord(project);
  }

  renameProject(id: string, name: string): Promise<Project> {
    return this.runMutation(async () => {
      const projects = await this.load();
      const project = requireProject(projects, id);
      return this.replace(projects, { ...project, name: requireName(name), updatedAt: Date.now() });
    });
  }

  /** `changed` says whether anything was written. */
  async updateProject(id: string, patch: UpdateProjectPatch): Promise<{ project: Project; changed: boolean }> {
    requireAbsolute(patch.contextFiles);
    return this.runMutation(async () => {
      const projects = await this.load();
      const current = requireProject(projects, id);
      const { instructions, contextFiles, ...rest } = current;
      const next: Project = {
        ...rest,
        name: patch.name === undefined ? current.name : requireName(patch.name),
        ...cleanSetup({
          instructions: patch.instructions ?? instructions,
          contextFiles: patch.contextFiles ?? contextFiles,
        }),
      };
      if (sameSetup(current, next)) return { project: copyRecord(current), changed: false };
      return { project: await this.replace(projects, { ...next, updatedAt: Date.now() }), changed: true };
    });
  }

  deleteProject(id: string): Promise<void> {
    return this.runMutation(async () => {
      const projects = await this.load();
      const rest = projects.filter((project) => project.id !== id);
      if (rest.length < projects.length) await this.writeAll(rest);
    });
  }

  private async replace(projects: readonly Project[], next: Project): Promise<Project> {
    await this.writeAll(projects.map((project) => (project.id === next.id ? next : project)));
    return copyRecord(next);
  }

  /** The next call reads the file again. */
  dispose(): void {
    this.cache = undefined;
  }
}

/** Different names can have the same slug, such as "C++" and "C#", and a renamed project keeps its id. */
function freeId(projects: readonly Project[], slug: string): string {
  let id = slug;
  for (let number = 2; projects.some((project) => project.id === id); number++) id = `${slug}-${number}`;
  return id;
}

function requireProject(projects: readonly Project[], id: string): Project {
  const project = projects.find((candidate) => candidate.id === id);
  if (!project) throw new Error(`Project "${id}" not found`);
  return project;
}

function requireName(name: string): string {
  const trimmed = name.trim();
  if (!trimmed) throw new Error('Project name cannot be empty');
  return trimmed;
}
