// Creates the services for sessions in remote workspaces, once for the application: starting and connecting sessions,
// running commands, and removing worktrees.
import type { Emit } from '@/bridge/events';
import type { RemoteAcpProvider } from '@/main/sessionProvider/client/remoteAcpProvider';
import type { SessionStore } from '@/main/sessions/sessionStore';
import type { GitService } from '@/main/workspace/git/gitService';
import type { AccountService } from './api/accountService';
import type { NorvexApiClient } from './api/norvexApiClient';
import { WorkspaceDirectoryProvisioner } from './provisioning/directoryProvisioner';
import { WorkspaceRepoProvisioner } from './provisioning/repoProvisioner';
import { RemoteWorktreeCleanup } from './provisioning/worktreeCleanup';
import { RepoDiscoveryService } from './sessions/repoDiscovery';
import { RemoteSessionAttachService } from './sessions/remoteSessionAttach';
import { RemoteSessionStartService } from './sessions/remoteSessionStart';
import { dialSessionConnection, remoteErrorKind } from './sessions/sessionConnection';
import { WorkspaceShellService } from './shell/workspaceShell';
import { simulatedWorkspaces } from './simulation/install';
import { WorkspaceReadinessPoller } from './worker/readiness';
import { RemoteWorkspaceWorkerApi } from './worker/workerApi';
import { RemoteWorkspaceWorkerClient } from './worker/workerClient';
import { RemoteWorkspaceWorkerService } from './worker/workerService';
import { RemoteWorkspacesClient } from './workspaces/remoteWorkspacesClient';

export interface RemoteSessionServicesDeps {
  norvexApiClient: NorvexApiClient;
  account: AccountService;
  sessionStore: SessionStore;
  gitService: GitService;
  emit: Emit;
  createRemoteAcpProvider(): RemoteAcpProvider;
  /** Called when a session has a new connection to its workspace. */
  onConnected(sessionId: string): void;
  /** Called when a session's agent has ended in its workspace. */
  onAgentEnded(sessionId: string): void;
}

export type RemoteSessionServices = ReturnType<typeof createRemoteSessionServices>;

export function createRemoteSessionServices(deps: RemoteSessionServicesDeps) {
  const {
    norvexApiClient,
    account,
    sessionStore,
    gitService,
    emit,
    createRemoteAcpProvider,
    onConnected,
    onAgentEnded,
  } = deps;
  const simulation = simulatedWorkspaces();
  const workspaces = new RemoteWorkspacesClient(norvexApiClient);
  const workerClient = new RemoteWorkspaceWorkerClient(
    new RemoteWorkspaceWorkerApi({ transport: simulation?.transport }),
  );
  const shell = new WorkspaceShellService({ account, workspaces });
  if (simulation) shell.exec = simulation.exec;
  const common = {
    account,
    workspaces,
    sessionStore,
    worker: new RemoteWorkspaceWorkerService(workerClient),
    readiness: new WorkspaceReadinessPoller(workerClient),
  };
  const worktreeCleanup = new RemoteWorktreeCleanup(shell, (reason) =>
    emit({
      type: 'notify',
      level: 'warn',
      message:
        `The session was deleted, but its remote worktree could not be removed: ${reason} ` +
        'Remove the leftover worktree when the workspace is reachable.',
    }),
  );
  return {
    shell,
    worktreeCleanup,
    start: new RemoteSessionStartService({
      ...common,
      repoDiscovery: new RepoDiscoveryService(gitService),
      provisioner: new WorkspaceRepoProvisioner(shell),
      worktreeCleanup,
      directoryProvisioner: new WorkspaceDirectoryProvisioner(shell),
      onProvisioningProgress: (sessionId, progress) => emit({ type: 'sessionStartupProgress', sessionId, ...progress }),
      onSessionRecorded: (projectId) => emit({ type: 'sessionsChanged', projectId }),
    }),
    attach: new RemoteSessionAttachService({
      ...common,
      createRemoteAcpProvider,
      onConnected,
      dial: async (args) =>
        dialSessionConnection({ ...common, webSocketFactory: await simulation?.webSocketFactory }, args),
      onFailure({ id }, error) {
        const kind = remoteErrorKind(error);
        if (kind === 'remote_dead') onAgentEnded(id);
        emit({ type: 'error', sessionId: id, kind, text: error.message });
      },
    }),
  };
}
