// Tools with which the agent of a code session can read the user's projects.
import { z } from 'zod';
import type { ProjectStore } from '@/main/sessions/projectStore';
import type { Project } from '@/shared/types/project';
import { orderProjectsDefaultFirst } from '@/shared/utils/projects';
import { defineTavrinToolCollection } from './toolCollection';

interface ProjectSummary extends Pick<Project, 'id' | 'name' | 'repository' | 'folderPath'> {
  isDefault: boolean;
}

export interface ProjectToolServices {
  projectStore: Pick<ProjectStore, 'listProjects'>;
}

export const projectSessionToolCollection = defineTavrinToolCollection<ProjectToolServices>({
  applies: ({ scope }) => scope === 'code',
  tools: (tool) => [
    tool({
      name: 'list_projects',
      description: 'List stored Projects with ids, names, repositories, folder paths, and default status.',
      schema: z.strictObject({}),
      async handler(_args, { projectStore }) {
        const projects = orderProjectsDefaultFirst(await projectStore.listProjects()).map(summaryOf);
        return { ok: true, data: { projects }, text: projects.map(describeProject).join('\n') || 'No projects.' };
      },
    }),
  ],
});

const summaryOf = ({ id, name, repository, folderPath, isDefault }: Project): ProjectSummary => ({
  id,
  name,
  repository,
  folderPath,
  isDefault: isDefault === true,
});

const describeProject = ({ id, name, repository, folderPath, isDefault }: ProjectSummary): string =>
  `${name} (${id}${isDefault ? ', default' : ''}): repository=${JSON.stringify(repository)}, folderPath=${JSON.stringify(folderPath)}`;
