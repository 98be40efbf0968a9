// Where a session works. The folder is chosen when the session first needs one, and kept on its record.
import type { Emit } from '@/bridge/events';
import { errorMessage } from '@/main/core/errors';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import type { SessionStartDecision } from '@/main/sessionProvider/handler/handlerTypes';
import type { ProjectStore } from '@/main/sessions/projectStore';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { sessionArtifactDir } from '@/shared/constants/paths';
import type { Session } from '@/shared/types/session';

export interface WorkspaceServices {
  emit: Emit;
  host: { paths: { artifactsDir(): string } };
  sessionStore: Pick<SessionStore, 'update'>;
  projectStore: Pick<ProjectStore, 'listProjects'>;
  acpHandler: Pick<AcpHandler, 'resolveSessionStartDecision'>;
  sessionCwdResolver: { resolve(session: Session): Promise<{ cwd: string; isWorktree: boolean }> };
  getDefaultCwd(): string;
}

const hasCwd = (session: Session): session is Session & { cwd: string } => Boolean(session.cwd?.trim());

/** Nothing for a session that has its folder already. */
async function resolveSessionStartDecision(
  { acpHandler }: WorkspaceServices,
  session: Session | null,
): Promise<SessionStartDecision | undefined> {
  if (!session || hasCwd(session)) return undefined;
  const { id: sessionId, acpSessionId } = session;
  return acpHandler.resolveSessionStartDecision({ cwd: '', sessionId, acpSessionId, applyMemoryDefault: false });
}

async function keepCwd(
  { emit, sessionStore }: WorkspaceServices,
  session: Session,
  cwd: string,
  isWorktree: boolean,
): Promise<Session> {
  await sessionStore.update(session.id, { cwd, isWorktree });
  // The page needs it to open the files that the conversation names.
  emit({ type: 'cwd', sessionId: session.id, scope: session.scope, cwd });
  return { ...session, cwd, isWorktree };
}

/** The folder for a prompt of a session that has none yet; empty when it runs in a remote workspace. */
export async function resolveSendCwd(
  services: WorkspaceServices,
  session: Session,
  fallbackProjectId?: string,
): Promise<string> {
  const decision = await resolveSessionStartDecision(services, session);
  if (decision && decision.kind !== 'local') return '';
  if (session.scope !== 'design') return resolveSessionCwd(services, session);
  const root = await resolveDesignRoot(services, session, fallbackProjectId);
  await keepCwd(services, session, root, false);
  return root;
}

async function resolveSessionCwd(services: WorkspaceServices, session: Session): Promise<string> {
  try {
    const { cwd, isWorktree } = await services.sessionCwdResolver.resolve(session);
    await keepCwd(services, session, cwd, isWorktree);
    return cwd;
  } catch (error) {
    services.emit({ type: 'notify', level: 'error', message: `Could not resolve workspace: ${errorMessage(error)}.` });
    throw error;
  }
}

/** For a new session: chooses its folder, keeps it and tells the page. A design or remote session gets its folder later. */
export async function resolveAndPersistSessionCwd(services: WorkspaceServices, session: Session): Promise<Session> {
  if (session.scope === 'design') return session;
  const decision = await resolveSessionStartDecision(services, session);
  if (decision?.kind !== 'local') return session;
  const { cwd, isWorktree } = await services.sessionCwdResolver.resolve(session);
  return keepCwd(services, session, cwd, isWorktree);
}

async function projectFolder(
  { projectStore }: WorkspaceServices,
  projectId: string | undefined,
): Promise<string | undefined> {
  if (!projectId) return undefined;
  const projects = await projectStore.listProjects();
  return projects.find(({ id }) => id === projectId)?.folderPath?.trim() || undefined;
}

/** Where a design session writes: its project's folder, or one of its own among the artifacts. */
export async function resolveDesignRoot(
  services: WorkspaceServices,
  session: Session,
  fallbackProjectId = '',
): Promise<string> {
  const projectId = session.projectId || fallbackProjectId;
  const folder = await projectFolder(services, projectId);
  if (folder) return folder;
  const artifactsDir = services.host.paths.artifactsDir();
  if (!artifactsDir) throw new Error(`Could not resolve a design workspace for session ${session.id}`);
  return sessionArtifactDir(artifactsDir, projectId, session.id);
}

/**
 * Where a terminal of this machine opens for the session.
 * @upcoming
 */
export async function resolveLocalTerminalCwd(services: WorkspaceServices, session: Session | null): Promise<string> {
  if (session?.environment.kind === 'remote') {
    return (await projectFolder(services, session.projectId)) ?? services.getDefaultCwd();
  }
  return session && hasCwd(session) ? session.cwd : services.getDefaultCwd();
}
