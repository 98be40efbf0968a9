// Deletes a session with everything that belongs to it. Services that keep something for a session add a step here.
import fs from 'node:fs/promises';
import type { TavrinMcpHandle } from '@/main/connectors/tavrinMcp/tavrinMcp';
import { createLogger } from '@/main/core/logging';
import type { UiStateStore } from '@/main/core/uiStateStore';
import type { MessageSender } from '@/main/messageSender/messageSender';
import type { SessionManager } from '@/main/orchestration/sessionManager';
import type { SessionSwitchService } from '@/main/orchestration/sessionSwitch';
import type { RemoteWorktreeCleanup } from '@/main/remote/provisioning/worktreeCleanup';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import type { ProjectStore } from '@/main/sessions/projectStore';
import type { ArtifactWatches } from '@/main/workspace/artifacts/artifactWatches';
import type { BrowserViewManager } from '@/main/workspace/browserViews/browserViewManager';
import type { TerminalSessionManager } from '@/main/workspace/terminals/terminalSessionManager';
import type { WorktreeService } from '@/main/workspace/worktrees/worktreeService';
import { sessionArtifactDir } from '@/shared/constants/paths';
import type { SessionMeta } from '@/shared/types/session';
import { UI_STATE_KEYS, type UiStateKey } from '@/shared/types/uiState';
import { projectFolder } from './projectFolder';

const log = createLogger('session-purge');

export interface PurgeServices {
  host: { paths: { artifactsDir(): string } };
  acpHandler: Pick<AcpHandler, 'closeSession' | 'disposeDiscoverySession'>;
  artifactWatches: Pick<ArtifactWatches, 'stop'>;
  browserViewManager: Pick<BrowserViewManager, 'closeViewsForSession'>;
  messageSender: Pick<MessageSender, 'abortSession' | 'isBusy'>;
  projectStore: Pick<ProjectStore, 'listProjects'>;
  remoteWorktreeCleanup: Pick<RemoteWorktreeCleanup, 'delete'>;
  sessionManager: Pick<SessionManager, 'deleteSessionTab'>;
  sessionSwitch: Pick<SessionSwitchService, 'enqueue'>;
  tavrinMcp: Pick<TavrinMcpHandle, 'dropSession'>;
  terminalSessions: Pick<TerminalSessionManager, 'closeForSession'>;
  uiStateStore: UiStateStore;
  worktreeService: Pick<WorktreeService, 'deleteWorktree' | 'worktreePathFor'>;
}

export type PurgedSession = Pick<SessionMeta, 'id' | 'acpSessionId' | 'projectId'> &
  Partial<Pick<SessionMeta, 'cwd' | 'environment' | 'isWorktree'>>;

export interface PurgeOptions {
  /** Only false keeps it. */
  deleteWorktree?: boolean;
}

interface PurgeStep {
  name: string;
  run(services: PurgeServices, session: PurgedSession, options: PurgeOptions): unknown;
}

/** Also when its tab is closed. */
export const TERMINAL_STEPS: PurgeStep[] = [{ name: 'terminal purge', run: endTerminals }];

/** What works for the session ends before its record goes, in this order. */
export const STOP_STEPS: PurgeStep[] = [...TERMINAL_STEPS, { name: 'session ACP close', run: endAcpSession }];

/** What the page keeps for it. */
export const PAGE_STEPS: PurgeStep[] = [
  { name: 'browser-view purge', run: closeBrowserViews },
  { name: 'tab-state purge', run: purgeSessionTabsState },
];

/**
 * It may hold unsaved work, and many files. Until the record was gone, the user could open a terminal there again: the
 * agent may take seconds to let go of the session.
 */
export const WORKTREE_STEPS: PurgeStep[] = [...TERMINAL_STEPS, { name: 'worktree purge', run: deleteSessionWorktree }];

/** What it leaves behind goes after its record, in this order. */
const CLEANUP_STEPS: PurgeStep[] = [
  { name: 'tavrin MCP token drop', run: ({ tavrinMcp }, { id }) => tavrinMcp.dropSession(id) },
  { name: 'artifact purge', run: deleteSessionArtifacts },
  ...PAGE_STEPS,
  ...WORKTREE_STEPS,
];

/** A failing step does not keep the next from running. */
export async function runPurgeSteps(
  steps: readonly PurgeStep[],
  services: PurgeServices,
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
  new Error(`“${title}” could not be deleted. Check that its file can be written, then try again.`, { cause });

/** False when the session's file could not be removed; the session then stays, with all that belongs to it. */
export async function purgeAndDeleteSession(
  services: PurgeServices,
  session: PurgedSession,
  options?: PurgeOptions,
): Promise<boolean> {
  await runPurgeSteps(STOP_STEPS, services, session);
  try {
    // After the clicks from before: one that still waits would open an empty session under this id.
    await services.sessionSwitch.enqueue(() => services.sessionManager.deleteSessionTab(session.id));
  } catch (error) {
    log.warn({ sessionId: session.id }, 'session file delete failed', error);
    return false;
  }
  await runPurgeSteps(CLEANUP_STEPS, services, session, options);
  return true;
}

/** They may have been opened under either of its ids. What still runs would put files into the deleted worktree. */
async function endTerminals({ terminalSessions }: PurgeServices, { id, acpSessionId }: PurgedSession): Promise<void> {
  const ids = new Set([id, acpSessionId ?? id]);
  await Promise.all([...ids].map((sessionId) => terminalSessions.closeForSession(sessionId)));
}

async function endAcpSession(
  { acpHandler, messageSender }: PurgeServices,
  { id, acpSessionId }: PurgedSession,
): Promise<void> {
  if (messageSender.isBusy(id)) await messageSender.abortSession(id);
  await acpHandler.closeSession(id, acpSessionId);
}

async function deleteSessionArtifacts(
  { artifactWatches, host }: PurgeServices,
  { id, projectId = '' }: PurgedSession,
): Promise<void> {
  // It would make the folder anew.
  artifactWatches.stop({ sessionId: id });
  const root = host.paths.artifactsDir();
  // Before projects had folders of their own, a session's lay beside them.
  for (const dir of [sessionArtifactDir(root, projectId, id), sessionArtifactDir(root, '', id)]) {
    if (dir !== root) await fs.rm(dir, { recursive: true, force: true });
  }
}

/** Found by the session's id and its project. The folder on its record may be the user's own checkout. */
async function deleteSessionWorktree(
  { acpHandler, projectStore, remoteWorktreeCleanup, worktreeService }: PurgeServices,
  { id, projectId, environment, isWorktree, cwd }: PurgedSession,
  { deleteWorktree }: PurgeOptions,
): Promise<void> {
  if (deleteWorktree === false || isWorktree === false) return;
  if (environment?.kind === 'remote') {
    const { workspaceId } = environment;
    // It tells the user itself when it fails, which may take minutes.
    if (cwd)
      remoteWorktreeCleanup.delete({ workspaceId, projectId: projectId ?? '', appSessionId: id, sessionCwd: cwd });
    return;
  }
  const repoPath = await projectFolder(projectStore, projectId);
  if (!repoPath) return;
  acpHandler.disposeDiscoverySession(worktreeService.worktreePathFor(id, repoPath));
  await worktreeService.deleteWorktree({ sessionId: id, repoPath });
}

function closeBrowserViews({ browserViewManager }: PurgeServices, { id, acpSessionId }: PurgedSession): void {
  for (const sessionId of [id, acpSessionId]) if (sessionId) browserViewManager.closeViewsForSession(sessionId);
}

const isSessionTabKey = (key: UiStateKey) => key === 'agentTabs' || key.endsWith('WorkPanelTabs');

/** The panels that were open beside the session, kept under either of its ids. */
function purgeSessionTabsState({ uiStateStore }: PurgeServices, session: PurgedSession): void {
  const state = uiStateStore.getState();
  for (const key of UI_STATE_KEYS.filter(isSessionTabKey)) {
    const panels = Object.entries(state[key]);
    const left = panels.filter(([id]) => id !== session.id && id !== session.acpSessionId);
    if (left.length < panels.length) uiStateStore.setState(key, Object.fromEntries(left));
  }
}
