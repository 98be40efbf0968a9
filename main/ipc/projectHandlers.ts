// Projects, and the early request for the agent's commands and models in their folders.
import { z } from 'zod';
import type { OperationName } from '@/bridge/operations';
import type { makeCommandDiscoveryPrewarm } from '@/main/orchestration/commandDiscovery';
import type { ProjectStore } from '@/main/sessions/projectStore';
import { sessionScopeSchema } from '@/shared/types/session';
import { isAbsolutePath } from '@/shared/utils/filePaths';
import { localCwd } from '@/shared/utils/sessions';
import type { Channels } from '@/shell/contract';
import { registerHandler, registerPlainHandler, validate } from './registerHandler';
import type { SessionHandlerServices } from './sessionHandlers';
import { purgeAndDeleteSession } from './sessionPurge';

export interface ProjectHandlerServices extends SessionHandlerServices {
  projectStore: ProjectStore;
}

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

export function registerProjectHandlers(services: ProjectHandlerServices): OperationName[] {
  const { channels, emit, projectStore } = services;
  const changed = <T>(result: T): T => {
    emit({ type: 'projectsChanged' });
    return result;
  };
  return [
    registerPlainHandler(channels, 'listProjects', () => projectStore.listProjects()),
    registerHandler(channels, 'createProject', async (payload) =>
      changed(await projectStore.createProject(validate('createProject', createProjectSchema, payload))),
    ),
    registerHandler(channels, 'renameProject', async (payload) => {
      const { id, name } = validate('renameProject', renameProjectSchema, payload);
      return changed(await projectStore.renameProject(id, name));
    }),
    registerHandler(channels, 'updateProject', async (payload) => {
      const { id, ...patch } = validate('updateProject', updateProjectSchema, payload);
      const update = await projectStore.updateProject(id, patch);
      return update.changed ? changed(update.project) : update.project;
    }),
    registerHandler(channels, 'deleteProject', async (payload) => {
      const { id } = validate('deleteProject', z.object({ id: text }), payload);
      try {
        await deleteProject(services, id);
      } finally {
        // Also needed if the deletion failed, because some sessions may be gone.
        emit({ type: 'sessionsChanged', projectId: id });
      }
      emit({ type: 'projectsChanged' });
    }),
  ];
}

/** Deletes the project last, so that sessions which could not be deleted still belong to it. */
async function deleteProject(services: ProjectHandlerServices, id: string): Promise<void> {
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

export interface CommandDiscoveryServices {
  channels: Channels;
  prewarmCommandDiscovery: ReturnType<typeof makeCommandDiscoveryPrewarm>;
}

export function registerCommandDiscoveryHandlers({
  channels,
  prewarmCommandDiscovery,
}: CommandDiscoveryServices): OperationName[] {
  return [
    registerHandler(channels, 'prewarmCommandDiscovery', async (payload) => {
      const { context } = validate('prewarmCommandDiscovery', prewarmSchema, payload);
      return { cwd: await prewarmCommandDiscovery({ ...context, id: '' }) };
    }),
  ];
}
