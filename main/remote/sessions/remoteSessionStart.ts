// Creates a new session in its remote workspace: resumes the workspace, prepares the session's folder and starts its
// agent. If a step fails, nothing is undone, because the next attempt continues with what already exists.
import type { RemoteStartProgress } from '@/bridge/events';
import { createLogger } from '@/main/core/logging';
import {
  isRemoteSessionStateError,
  isRemoteSessionTypedError,
  RemoteSessionError,
  RemoteSessionPendingAttachError,
  type RemoteSessionRefusal,
  retryCopy,
} from '@/main/core/remoteSessionErrors';
import { SharedRuns } from '@/main/core/sharedRuns';
import type { SessionStore } from '@/main/sessions/sessionStore';
import type { Session } from '@/shared/types/session';
import { type RemoteCorrelation, remoteCorrelation, remoteSessionName } from '../correlation';
import type { WorkspaceDirectoryProvisioner } from '../provisioning/directoryProvisioner';
import { ProjectRepoRefusal } from '../provisioning/repoIdentity';
import type { WorkspaceRepoProvisioner } from '../provisioning/repoProvisioner';
import type { RemoteWorktreeCleanup } from '../provisioning/worktreeCleanup';
import type { WorkspaceReadinessPoller } from '../worker/readiness';
import type { RemoteWorkspaceWorkerService } from '../worker/workerService';
import { lifecycleStep } from './lifecycleStep';
import { type ProjectRepo, type RepoDiscoveryService, resolveWorkspaceOriginBranch } from './repoDiscovery';
import { exchangeToken, resolveWorkspaceLegs, type WorkspaceLegDeps } from './workspaceLegs';

const log = createLogger('remoteWorkspaces.sessionStart');

export interface RemoteStartRequest {
  session: Session;
  workspaceId: string;
  /** The project's folder on this machine; empty if there is none. */
  projectFolder: string;
}

/** The session's folder in its workspace. */
interface RemoteFolder {
  cwd: string;
  isWorktree: boolean;
}

export interface RemoteSessionStartDeps extends WorkspaceLegDeps {
  worker: Pick<RemoteWorkspaceWorkerService, 'createSession'>;
  readiness: Pick<WorkspaceReadinessPoller, 'waitForReady'>;
  sessionStore: Pick<SessionStore, 'findMetaSync' | 'updateSession'>;
  repoDiscovery: Pick<RepoDiscoveryService, 'discover'>;
  provisioner: Pick<WorkspaceRepoProvisioner, 'provision'>;
  directoryProvisioner: Pick<WorkspaceDirectoryProvisioner, 'provision'>;
  worktreeCleanup: Pick<RemoteWorktreeCleanup, 'delete'>;
  onProvisioningProgress(sessionId: string, progress: RemoteStartProgress): void;
  onSessionRecorded(projectId: string): void;
}

export class RemoteSessionStartService {
  private readonly starts = new SharedRuns<RemoteSessionRefusal>();
  /** Current progress of each start, by session id. */
  private readonly progress = new Map<string, RemoteStartProgress>();

  constructor(private readonly deps: RemoteSessionStartDeps) {}

  /**
   * Returns a `RemoteSessionPendingAttachError` if the session can now be connected, otherwise the reason why it can't.
   */
  create(request: RemoteStartRequest): Promise<RemoteSessionRefusal> {
    const { id } = request.session;
    this.repeatProgress(id);
    return this.starts.join(id, () =>
      this.createOnce(request)
        .catch((error: unknown) => {
          if (isRemoteSessionStateError(error)) return error;
          throw error;
        })
        .finally(() => this.progress.delete(id)),
    );
  }

  /**
   * Sends the current progress again, for a page or caller that missed it. A clone can take a long time without
   * reporting anything.
   */
  repeatProgress(sessionId: string): void {
    const progress = this.progress.get(sessionId);
    if (progress) this.deps.onProvisioningProgress(sessionId, progress);
  }

  private report(sessionId: string, progress: RemoteStartProgress): void {
    this.progress.set(sessionId, progress);
    this.deps.onProvisioningProgress(sessionId, progress);
  }

  private async createOnce(request: RemoteStartRequest): Promise<RemoteSessionRefusal> {
    const { session, workspaceId } = request;
    const correlation = remoteCorrelation(session.id, workspaceId);
    const folder = await this.createRemoteSession(request, correlation).catch((error: unknown) => {
      throw startFailure(error, correlation);
    });
    await this.record(session, folder, correlation);
    this.deps.onSessionRecorded(session.projectId);
    return new RemoteSessionPendingAttachError(
      `Starting the session on remote workspace '${workspaceId}' — send again in a moment.`,
    );
  }

  private async createRemoteSession(
    { session, workspaceId, projectFolder }: RemoteStartRequest,
    correlation: RemoteCorrelation,
  ): Promise<RemoteFolder> {
    const { worker, readiness } = this.deps;
    this.report(session.id, { state: 'starting' });
    this.report(session.id, { state: 'provisioning', step: 'preparing' });
    const repo = projectFolder ? await this.discoverRepo(projectFolder) : null;
    const locate = () => resolveWorkspaceLegs(this.deps, workspaceId, session.id, { resume: true });
    const { workspace } = await readiness.waitForReady({ workspaceId, locate, sessionId: session.id });
    const target = { workspaceUri: workspace.uri, workspaceId };
    const folder = await this.prepareFolder(session, workspaceId, repo);
    // A clone can take longer than the first token is valid.
    const freshToken = await exchangeToken(this.deps.workspaces, workspaceId, session.id);
    await lifecycleStep(log, correlation, 'session-create', () =>
      worker.createSession({ ...target, token: freshToken, name: remoteSessionName(session.id) }),
    );
    return folder;
  }

  /** Returns null if the project isn't a repository. It then gets a plain folder. */
  private async discoverRepo(projectFolder: string): Promise<ProjectRepo | null> {
    try {
      return await this.deps.repoDiscovery.discover(projectFolder);
    } catch (error) {
      if (error instanceof ProjectRepoRefusal && error.kind === 'not-a-repo') return null;
      throw error;
    }
  }

  private async prepareFolder(
    { id, projectId, baseRef }: Session,
    workspaceId: string,
    repo: ProjectRepo | null,
  ): Promise<RemoteFolder> {
    const { provisioner, directoryProvisioner } = this.deps;
    if (!repo) {
      const cwd = await directoryProvisioner.provision({ workspaceId, projectId });
      return { cwd, isWorktree: false };
    }
    const cwd = await provisioner.provision({
      workspaceId,
      projectId,
      appSessionId: id,
      originUrl: repo.originUrl,
      originBranch: resolveWorkspaceOriginBranch(baseRef.trim(), repo.defaultBranch),
      onStep: (step) => this.report(id, { state: 'provisioning', step }),
    });
    return { cwd, isWorktree: true };
  }

  /**
   * Stores both fields together, because `isWorktree` determines whether deleting the session checks for unsaved work.
   */
  private async record(
    { id, projectId }: Session,
    folder: RemoteFolder,
    correlation: RemoteCorrelation,
  ): Promise<void> {
    try {
      await lifecycleStep(log, correlation, 'session-record', async () => {
        if (!(await this.deps.sessionStore.updateSession(projectId, id, { ...folder })))
          throw new Error('the session record disappeared or its project mismatched');
      });
    } catch (cause) {
      const { workspaceId } = correlation;
      // The session was deleted before its record contained the worktree, so the worktree must be deleted here.
      if (folder.isWorktree && !this.deps.sessionStore.findMetaSync(id))
        this.deps.worktreeCleanup.delete({ workspaceId, projectId, appSessionId: id, sessionCwd: folder.cwd });
      const message =
        `Could not record the session created on remote workspace '${workspaceId}'. ` +
        'Retry — the create reuses the same name.';
      log.error({ ...correlation }, message, cause);
      throw new RemoteSessionError(message, cause);
    }
  }
}

/** Converts the error into one with a message for the user. */
function startFailure(error: unknown, correlation: RemoteCorrelation): Error {
  if (isRemoteSessionTypedError(error)) return error;
  const message =
    error instanceof ProjectRepoRefusal
      ? error.message
      : retryCopy(`Could not create a session on remote workspace '${correlation.workspaceId}'`);
  log.error({ ...correlation }, message, error);
  return new RemoteSessionError(message, error);
}
