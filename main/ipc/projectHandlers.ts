// Projects, and the early request for the agent's commands and models in their folders.
import { z } from 'zod';
import { sessionScopeSchema } from '@/shared/types/session';
import { isAbsolutePath } from '@/shared/utils/filePaths';
import { localCwd } from '@/shared/utils/sessions';
import { type Handlers, on } from './registerHandler';
import { purgeAndDeleteSession } from './sessionPurge';
import type { IpcServices } from './services';

const text = z.string().min(1);
const contextFile = z
  .string()
  .refine((file) => file.trim() === '' || isAbsolutePath(file), { message: 'Context file paths must be absolute' });
const contextFiles = z.array(contextFile).optional();
const createProjectSchema = z.object({
  name: text,
  isDefault: z.boolean().optional(),
  repository: z.string().optional(),
  folderPath: z.string().optional(),
  instructions: z.string().optional(),
  contextFiles,
});
const renameProjectSchema = z.object({ id: text, name: text });
const updateProjectSchema = z.strictObject({
  id: text,
  name: z.string().trim().min(1).optional(),
  instructions: z.string().optional(),
  contextFiles,
});
const prewarmSchema = z.object({
  context: z.object({
    scope: sessionScopeSchema,
    projectId: z.string().default(''),
    isWorktree: z.boolean().optional(),
  }),
});

export function projectHandlers(services: IpcServices): Handlers {
  const { emit, prewarmCommandDiscovery, projectStore } = services;
  const changed = <T>(result: T): T => {
    emit({ type: 'projectsChanged' });
    return result;
  };
  return {
    listProjects: () => projectStore.listProjects(),
    createProject: on(createProjectSchema, async (request) => changed(await projectStore.createProject(request))),
    renameProject: on(renameProjectSchema, async ({ id, name }) => changed(await projectStore.renameProject(id, name))),
    updateProject: on(updateProjectSchema, async ({ id, ...patch }) => {
      const update = await projectStore.updateProject(id, patch);
      return update.changed ? changed(update.project) : update.project;
    }),
    deleteProject: on(z.object({ id: text }), async ({ id }) => {
      try {
        await deleteProject(services, id);
      } finally {
        // Also needed if the deletion failed, because some sessions may be gone.
        emit({ type: 'sessionsChanged', projectId: id });
      }
      emit({ type: 'projectsChanged' });
    }),
    prewarmCommandDiscovery: on(prewarmSchema, async ({ context }) => ({
      cwd: await prewarmCommandDiscovery({ ...context, id: '' }),
    })),
  };
}

/** Deletes the project last, so that sessions which could not be deleted still belong to it. */
async function deleteProject(services: IpcServices, id: string): Promise<void> {
  const { acpHandler, projectStore, sessionStore, getDefaultCwd } = services;
  const sessions = sessionStore.listProjectSessionMetas(id);
  for (const session of sessions) {
    if (await purgeAndDeleteSession(services, session)) continue;
    throw new Error(`Failed to delete session ${session.id}; project not deleted. Retry to continue.`);
  }
  // Deleting worktrees can take minutes, in which a new session may have been created. Without its project, nothing
  // could remove that session's worktree.
  if (sessionStore.listProjectSessionMetas(id).length > 0) {
    throw new Error('A new session was started in the project; project not deleted. Retry to continue.');
  }
  const project = (await projectStore.listProjects()).find((candidate) => candidate.id === id);
  await projectStore.deleteProject(id);
  const folders = new Set([project?.folderPath, ...sessions.map(localCwd)]);
  // The chats of all projects work in the home folder.
  folders.delete(getDefaultCwd());
  for (const cwd of folders) if (cwd?.trim()) acpHandler.disposeDiscoverySession(cwd);
}
