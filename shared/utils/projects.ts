// Names, order and sidebar sections of projects.
import type { Project } from '@/shared/types/project';

type Listed = Pick<Project, 'id' | 'isDefault'>;

/** The project's name. If the project is unknown, its id is converted to readable text. */
export const projectLabel = (projectId: string, projects: readonly Pick<Project, 'id' | 'name'>[]): string =>
  projects.find(({ id }) => id === projectId)?.name ??
  projectId.replaceAll('-', ' ').replace(/(?<![\p{L}\p{N}_])\p{L}/gu, (letter) => letter.toUpperCase());

export function orderProjectsDefaultFirst<P extends Listed>(projects: readonly P[]): P[] {
  const first = projects.find(({ isDefault }) => isDefault);
  return first ? [first, ...projects.filter((project) => project !== first)] : [...projects];
}

/** Changes only if the order or the default project changes. */
export function projectOrderKey(projects: readonly Listed[]): string {
  const ids = orderProjectsDefaultFirst(projects).map(({ id }) => id);
  return `${ids.join(',')}|${projects.find(({ isDefault }) => isDefault)?.id ?? ''}`;
}

/** Prefix for the keys of sidebar sections that contain the sessions of one project. */
export const PROJECT_GROUP_SECTION_PREFIX = 'project-';
export const projectGroupSectionKey = (projectId: string): string => `${PROJECT_GROUP_SECTION_PREFIX}${projectId}`;
export const isProjectGroupSectionKey = (key: string): boolean => key.startsWith(PROJECT_GROUP_SECTION_PREFIX);
