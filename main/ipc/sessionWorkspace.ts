// Chooses the folder in which a session works. This happens when the session first needs one, and the folder is stored
// in its record.
import { errorMessage } from '@/main/core/errors';
import { isAppQuitting } from '@/main/core/quitting';
import type { SessionFolder } from '@/main/orchestration/sessionCwd';
import type { SessionStartDecision } from '@/main/sessionProvider/handler/handlerTypes';
import { sessionArtifactDir } from '@/shared/constants/paths';
import type { Session } from '@/shared/types/session';
import { projectFolder } from './projectFolder';
import { purgeAndDeleteSession } from './sessionPurge';
import type { IpcServices } from './services';

const hasCwd = (session: Session): session is Session & { cwd: string } => Boolean(session.cwd?.trim());

/** Returns `undefined` for a session that already has a folder. */
async function resolveSessionStartDecision(
  { acpHandler }: IpcServices,
  session: Session | null,
): Promise<SessionStartDecision | undefined> {
  if (!session || hasCwd(session)) return undefined;
  const { id: sessionId, acpSessionId } = session;
  return acpHandler.resolveSessionStartDecision({ cwd: '', sessionId, acpSessionId, applyMemoryDefault: false });
}

/** Returns null if the session no longer exists. */
async function keepCwd(
  { emit, sessionStore }: IpcServices,
  session: Session,
  folder: SessionFolder,
): Promise<(Session & SessionFolder) | null> {
  if (!(await sessionStore.update(session.id, folder))) return null;
  // The page needs the folder to open the files that are mentioned in the conversation.
  emit({ type: 'cwd', sessionId: session.id, scope: session.scope, cwd: folder.cwd });
  return { ...session, ...folder };
}

/** Chooses and stores the folder of a session. This may take minutes, in which the user can delete the session. */
async function resolveSessionCwd(services: IpcServices, session: Session): Promise<Session & SessionFolder> {
  const { projectStore, sessionCwdResolver, worktreeService } = services;
  // Look this up first, because the project may be deleted in the meantime.
  const repoPath = await projectFolder(projectStore, session.projectId);
  const folder = await sessionCwdResolver.resolve(session);
  const placed = await keepCwd(services, session, folder);
  if (placed) return placed;
  // The session was deleted before its worktree existed, so nothing else removes the worktree.
  if (folder.isWorktree && repoPath) await worktreeService.deleteWorktree({ sessionId: session.id, repoPath });
  throw new Error('The session was deleted before its folder was ready.');
}

/** Returns the folder for a prompt of a session that has none yet; empty if the session runs in a remote workspace. */
export async function resolveSendCwd(
  services: IpcServices,
  session: Session,
  fallbackProjectId?: string,
): Promise<string> {
  const decision = await resolveSessionStartDecision(services, session);
  if (decision && decision.kind !== 'local') return '';
  if (session.scope === 'design') {
    const cwd = await resolveDesignRoot(services, session, fallbackProjectId);
    await keepCwd(services, session, { cwd, isWorktree: false });
    return cwd;
  }
  try {
    return (await resolveSessionCwd(services, session)).cwd;
  } catch (error) {
    const message = `Could not resolve workspace: ${errorMessage(error).replace(/\.$/, '')}.`;
    // Don't report the error for a deleted session.
    if (services.sessionStore.findMetaSync(session.id)) services.emit({ type: 'notify', level: 'error', message });
    throw error;
  }
}

/**
 * Chooses and stores the folder of a new session, and tells the page. Design and remote sessions receive their folder
 * later.
 */
export async function resolveAndPersistSessionCwd(services: IpcServices, session: Session): Promise<Session> {
  if (session.scope === 'design') return session;
  const decision = await resolveSessionStartDecision(services, session);
  return decision?.kind === 'local' ? resolveSessionCwd(services, session) : session;
}

/**
 * Like `resolveAndPersistSessionCwd`, but deletes the new session if no folder can be found, because it would be
 * useless.
 */
export async function placeNewSession(services: IpcServices, session: Session): Promise<Session> {
  const { sessionManager, sessionSwitch } = services;
  const isOpen = () => sessionManager.findScopeForSessionId(session.id) !== undefined;
  const [wasOpen, { pageCount }] = [isOpen(), sessionSwitch];
  try {
    return await resolveAndPersistSessionCwd(services, session);
  } catch (error) {
    if (session.environment.kind === 'remote') return session;
    // If the page that sent the request is gone, the next one shows the prompt in this session's composer. Sending it
    // again chooses the folder again.
    const isPageGone = isAppQuitting() || sessionSwitch.pageCount !== pageCount;
    // Also keep the session if the user has opened it from the list, because they may have continued writing there.
    const isOpened = !wasOpen && isOpen();
    if (!isPageGone && !isOpened) await purgeAndDeleteSession(services, session);
    throw error;
  }
}

/**
 * Returns the folder in which the agent of a design session works: its project's folder, or the folder for its
 * artifacts.
 */
export async function resolveDesignRoot(
  services: IpcServices,
  session: Session,
  fallbackProjectId = '',
): Promise<string> {
  const { id, projectId = '' } = session;
  const folder = await projectFolder(services.projectStore, projectId || fallbackProjectId);
  if (folder) return folder;
  const artifactsDir = services.host.paths.artifactsDir();
  if (!artifactsDir) throw new Error(`Could not resolve a design workspace for session ${id}`);
  return sessionArtifactDir(artifactsDir, projectId, id);
}

/** Returns the folder in which a local terminal opens for the session. */
export async function resolveLocalTerminalCwd(
  services: Pick<IpcServices, 'projectStore' | 'getDefaultCwd'>,
  session: Session | null,
): Promise<string> {
  if (session?.environment.kind === 'remote') {
    return (await projectFolder(services.projectStore, session.projectId)) ?? services.getDefaultCwd();
  }
  return session && hasCwd(session) ? session.cwd : services.getDefaultCwd();
}
