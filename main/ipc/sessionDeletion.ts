// Deletes one session or a whole archive when the user requests it, and reports beforehand which work would be lost
// with the worktrees.
import { z } from 'zod';
import { inBatches } from '@/main/core/inBatches';
import { createLogger } from '@/main/core/logging';
import { emitTabState } from '@/main/orchestration/sessionLists';
import { inspectWorktree } from '@/main/workspace/worktrees/worktreeDirt';
import type { WorktreeDirt } from '@/shared/types/git';
import { type Session, type SessionMeta, sessionScopeSchema } from '@/shared/types/session';
import { localCwd } from '@/shared/utils/sessions';
import { type Handlers, on } from './registerHandler';
import { purgeAndDeleteSession, undeletedError } from './sessionPurge';
import type { IpcServices } from './services';

const log = createLogger('sessions');

const text = z.string().min(1);
const deleteSessionSchema = z.object({ projectId: z.string(), id: text, deleteWorktree: z.boolean().optional() });
const clearArchiveSchema = z.object({
  projectId: text,
  mode: sessionScopeSchema.optional(),
  deleteWorktrees: z.boolean().optional(),
  deleteWorktreesById: z.record(z.string(), z.boolean()).optional(),
});
const dirtyWorktreesSchema = z.object({ sessionIds: z.array(text).max(500) });

/** How many sessions are deleted or inspected at the same time. */
const BATCH_SIZE = 8;

export function sessionDeletionHandlers(services: IpcServices): Handlers {
  const { emit } = services;
  return {
    deleteSession: on(deleteSessionSchema, async ({ projectId, id, deleteWorktree }) => {
      const session = await (projectId ? findInProject(services, projectId, id) : resolveGhostSession(services, id));
      const isStuck = session && !(await purgeAndDeleteSession(services, session, { deleteWorktree }));
      emit({ type: 'sessionsChanged', projectId: projectId || (session?.projectId ?? '') });
      if (isStuck) throw undeletedError(session);
    }),
    clearArchivedSessions: on(clearArchiveSchema, (request) => clearArchivedSessions(services, request)),
    checkDirtyWorktrees: on(dirtyWorktreesSchema, ({ sessionIds }) => checkDirtyWorktrees(services, sessionIds)),
  };
}

async function clearArchivedSessions(
  services: IpcServices,
  { projectId, mode, deleteWorktrees, deleteWorktreesById = {} }: z.output<typeof clearArchiveSchema>,
): Promise<{ deletedCount: number }> {
  const { emit, sessionManager, sessionStore, sessionSwitch } = services;
  const archived = sessionStore
    .listProjectSessionMetas(projectId)
    .filter((session) => session.archived && (!mode || session.scope === mode));
  const { activeScope } = sessionManager;
  const wasOnScreen = archived.some(({ id }) => id === sessionManager.activeSessionIdForScope(activeScope));

  const outcomes = await inBatches(BATCH_SIZE, archived, async (session) => {
    const { id } = session;
    // The user may have taken it out of the archive while the ones before it were deleted.
    if (!sessionStore.findMetaSync(id)?.archived) return undefined;
    return purgeAndDeleteSession(services, session, { deleteWorktree: deleteWorktreesById[id] ?? deleteWorktrees });
  });
  const deletedCount = outcomes.filter(Boolean).length;
  try {
    const nextId = sessionManager.activeSessionIdForScope(activeScope) ?? sessionManager.tabsForScope(activeScope)[0];
    if (wasOnScreen && nextId !== undefined) await sessionSwitch.switch(nextId);
    else emitTabState(services, activeScope);
  } finally {
    emit({ type: 'sessionsChanged', projectId });
  }
  if (outcomes.includes(false)) {
    throw new Error(
      'Some archived sessions could not be deleted. Check that you have permission to delete their files, then try again.',
    );
  }
  return { deletedCount };
}

async function checkDirtyWorktrees(
  { gitService, sessionStore }: IpcServices,
  sessionIds: readonly string[],
): Promise<WorktreeDirt[]> {
  const asked = new Set(sessionIds);
  const worktrees = sessionStore.listMeta().filter(({ id, isWorktree, cwd }) => isWorktree && cwd && asked.has(id));
  const found = await inBatches(BATCH_SIZE, worktrees, async (session) => {
    const cwd = localCwd(session);
    // Checking a workspace would take too long, so always warn about work that may exist only there.
    const dirt = cwd
      ? await inspectWorktree(gitService, cwd)
      : { dirtyFiles: 0, unpushedCommits: 0, hasUpstream: false };
    return dirt && { sessionId: session.id, ...dirt };
  });
  return found.filter((dirt) => dirt !== null);
}

/** If the record can't be read any more, its entry in the list is enough to delete the session. */
async function findInProject(
  { sessionStore }: IpcServices,
  projectId: string,
  id: string,
): Promise<Session | SessionMeta | null> {
  const session = await sessionStore.getSession(projectId, id);
  if (session || (await sessionStore.get(id))) return session;
  const meta = sessionStore.findMetaSync(id);
  return meta && meta.projectId === projectId ? meta : null;
}

/** Without a project id, only a session whose project no longer exists may be deleted. */
async function resolveGhostSession(services: IpcServices, id: string): Promise<Session | SessionMeta | null> {
  const { sessionStore, projectStore } = services;
  const meta = sessionStore.findMetaSync(id);
  const session = meta && (await findInProject(services, meta.projectId, id));
  if (!session) return null;
  const { projectId } = session;
  if (!(await projectStore.listProjects()).some((project) => project.id === projectId)) return session;
  log.warn({ id, projectId }, 'refused by-id delete of a project-owned session');
  return null;
}
