// Deletes a session together with everything that belongs to it. A service that stores something for a session needs a
// step here.
import { createLogger } from '@/main/core/logging';
import { removeFolder } from '@/main/core/removeFolder';
import { folderExists } from '@/main/core/responsiveFolder';
import { sessionArtifactDir } from '@/shared/constants/paths';
import type { SessionMeta } from '@/shared/types/session';
import { UI_STATE_KEYS, type UiStateKey } from '@/shared/types/uiState';
import { projectFolder } from './projectFolder';
import type { IpcServices } from './services';

const log = createLogger('session-purge');

export type PurgedSession = Pick<SessionMeta, 'id'> &
  Partial<Pick<SessionMeta, 'acpSessionId' | 'projectId' | 'cwd' | 'environment' | 'isWorktree'>>;

export interface PurgeOptions {
  /** The worktree is deleted unless this is `false`. */
  deleteWorktree?: boolean;
}

interface PurgeStep {
  name: string;
  run(services: IpcServices, session: PurgedSession, options: PurgeOptions): unknown;
}

/** These steps also run when the session's tab is closed. */
export const TERMINAL_STEPS: PurgeStep[] = [{ name: 'terminal purge', run: endTerminals }];

/** These stop everything that works for the session. They run before its record is deleted, in this order. */
export const STOP_STEPS: PurgeStep[] = [
  ...TERMINAL_STEPS,
  { name: 'session ACP close', run: endAcpSession },
  // The agent may have left a server running, which would keep its port and write to the deleted worktree.
  { name: 'command purge', run: ({ terminalManager }, { id }) => terminalManager.endForSession(id) },
  { name: 'tavrin MCP token drop', run: ({ tavrinMcp }, { id }) => tavrinMcp.dropSession(id) },
];

/** These delete what the page stores for the session. */
export const PAGE_STEPS: PurgeStep[] = [
  { name: 'browser-view purge', run: closeBrowserViews },
  { name: 'tab-state purge', run: purgeSessionTabsState },
];

/**
 * The worktree is deleted last, because it may contain unsaved work and many files. The terminals are closed a second
 * time, because the agent may take seconds to close the session, and the user could open a terminal in that time.
 */
export const WORKTREE_STEPS: PurgeStep[] = [...TERMINAL_STEPS, { name: 'worktree purge', run: deleteSessionWorktree }];

/** These run after the record is deleted, in this order. */
const CLEANUP_STEPS: PurgeStep[] = [
  { name: 'artifact purge', run: deleteSessionArtifacts },
  ...PAGE_STEPS,
  ...WORKTREE_STEPS,
];

/** Runs all steps, even if one of them fails. */
export async function runPurgeSteps(
  steps: readonly PurgeStep[],
  services: IpcServices,
  session: PurgedSession,
  options: PurgeOptions = {},
): Promise<void> {
  for (const { name, run } of steps) {
    try {
      await run(services, session, options);
    } catch (error) {
      log.warn({ sessionId: session.id }, `${name} failed`, error);
    }
  }
}

export const undeletedError = ({ title }: Pick<SessionMeta, 'title'>, cause?: unknown): Error =>
  new Error(`“${title}” could not be deleted. Check that you have permission to delete its file, then try again.`, {
    cause,
  });

/**
 * Returns false if the session's file could not be deleted. The session then stays, with everything that belongs to it.
 */
export async function purgeAndDeleteSession(
  services: IpcServices,
  session: PurgedSession,
  options?: PurgeOptions,
): Promise<boolean> {
  await runPurgeSteps(STOP_STEPS, services, session);
  try {
    // Wait until earlier clicks have been handled. Otherwise, one of them could open a new, empty session with this id.
    await services.sessionSwitch.enqueue(() => services.sessionManager.deleteSessionTab(session.id));
  } catch (error) {
    log.warn({ sessionId: session.id }, 'session file delete failed', error);
    return false;
  }
  await runPurgeSteps(CLEANUP_STEPS, services, session, options);
  return true;
}

/**
 * Closes the terminals that were opened with either of the session's ids, and waits for their programs to end.
 * Otherwise, these could still create files in the deleted worktree.
 */
async function endTerminals({ terminalSessions }: IpcServices, { id, acpSessionId }: PurgedSession): Promise<void> {
  const ids = new Set([id, acpSessionId ?? id]);
  await Promise.all([...ids].map((sessionId) => terminalSessions.closeForSession(sessionId)));
}

async function endAcpSession(
  { acpHandler, messageSender }: IpcServices,
  { id, acpSessionId }: PurgedSession,
): Promise<void> {
  if (messageSender.isBusy(id)) await messageSender.abortSession(id);
  await acpHandler.closeSession(id, acpSessionId);
}

async function deleteSessionArtifacts(
  { artifactWatches, host }: IpcServices,
  { id, projectId = '' }: PurgedSession,
): Promise<void> {
  // The watch would create the folder again.
  artifactWatches.stop({ sessionId: id });
  const root = host.paths.artifactsDir();
  // Older versions didn't use a subfolder for each project.
  for (const dir of [sessionArtifactDir(root, projectId, id), sessionArtifactDir(root, '', id)]) {
    if (dir !== root) await removeFolder(dir);
  }
}

/**
 * Finds the worktree by the ids of the session and its project, not by the folder in the session's record, because that
 * may be the user's own checkout.
 */
async function deleteSessionWorktree(
  { acpHandler, emit, projectStore, remoteWorktreeCleanup, worktreeService }: IpcServices,
  { id, projectId, environment, isWorktree, cwd }: PurgedSession,
  { deleteWorktree }: PurgeOptions,
): Promise<void> {
  if (deleteWorktree === false || isWorktree === false) return;
  if (environment?.kind === 'remote') {
    const { workspaceId } = environment;
    // Don't wait for this, because it can take minutes. It reports a failure to the user itself.
    if (cwd)
      remoteWorktreeCleanup.delete({ workspaceId, projectId: projectId ?? '', appSessionId: id, sessionCwd: cwd });
    return;
  }
  const repoPath = await projectFolder(projectStore, projectId);
  if (!repoPath) return;
  const worktreePath = worktreeService.worktreePathFor(id, repoPath);
  acpHandler.disposeDiscoverySession(worktreePath);
  // If git hangs, the session may have failed to start for that reason. Don't wait for git again when there is nothing
  // to delete, because the user's prompt returns only afterwards.
  if (!cwd && !(await folderExists(worktreePath))) return;
  await worktreeService.deleteWorktree({ sessionId: id, repoPath });
  if (!(await folderExists(worktreePath))) return;
  // For example, a container has created files that belong to another user. Nothing else shows this folder any more.
  const message = `Some files of a deleted session could not be deleted. They are still in this folder: ${worktreePath}`;
  emit({ type: 'notify', level: 'warn', message });
}

function closeBrowserViews({ browserViewManager }: IpcServices, { id, acpSessionId }: PurgedSession): void {
  for (const sessionId of [id, acpSessionId]) if (sessionId) browserViewManager.closeViewsForSession(sessionId);
}

const isSessionTabKey = (key: UiStateKey) => key === 'agentTabs' || key.endsWith('WorkPanelTabs');

/** Removes the open panels of the session, which may be stored under either of its ids. */
function purgeSessionTabsState({ uiStateStore }: IpcServices, session: PurgedSession): void {
  const state = uiStateStore.getState();
  for (const key of UI_STATE_KEYS.filter(isSessionTabKey)) {
    const panels = Object.entries(state[key]);
    const left = panels.filter(([id]) => id !== session.id && id !== session.acpSessionId);
    if (left.length < panels.length) uiStateStore.setState(key, Object.fromEntries(left));
  }
}
