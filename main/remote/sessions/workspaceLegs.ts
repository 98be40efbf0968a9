// The first steps of every connection to a workspace: resume it if the user needs it, read its address and get a new
// token. The address and the token together are called "legs".
import { createLogger } from '@/main/core/logging';
import { RemoteWorkspaceSuspendedError } from '@/main/core/remoteSessionErrors';
import type { AccountService } from '../api/accountService';
import { remoteCorrelation } from '../correlation';
import { rethrowMissingKey, resolveCurrentOrganization } from '../workspaces/currentOrganization';
import type { RemoteWorkspaceRecord, RemoteWorkspacesClient } from '../workspaces/remoteWorkspacesClient';
import { lifecycleStep } from './lifecycleStep';

const log = createLogger('remoteWorkspaces.sessionStart');

export interface WorkspaceLegDeps {
  account: Pick<AccountService, 'getCurrentOrganization'>;
  workspaces: Pick<RemoteWorkspacesClient, 'exchangeWorkspaceToken' | 'getRemoteWorkspace' | 'resumeWorkspace'>;
}

export interface WorkspaceLegs {
  workspace: RemoteWorkspaceRecord;
  token: string;
}

/** Without `resume`, a suspended workspace stays suspended, and the call fails. */
export async function resolveWorkspaceLegs(
  { account, workspaces }: WorkspaceLegDeps,
  workspaceId: string,
  appSessionId: string,
  { resume }: { resume: boolean },
): Promise<WorkspaceLegs> {
  const correlation = remoteCorrelation(appSessionId, workspaceId);
  const organization = resolveCurrentOrganization(account);
  const [workspace] = await Promise.all([
    lifecycleStep(log, correlation, 'workspace-resolve', async () =>
      workspaces.getRemoteWorkspace((await organization).id, workspaceId),
    ),
    resume &&
      organization.then(({ id }) =>
        lifecycleStep(log, correlation, 'workspace-resume', () => workspaces.resumeWorkspace(id, workspaceId)),
      ),
  ]);
  if (!resume && workspace.status === 'SUSPENDED') {
    throw new RemoteWorkspaceSuspendedError(
      'The remote workspace and its agent are suspended. Send a message to resume them.',
    );
  }
  return { workspace, token: await exchangeToken(workspaces, workspaceId, appSessionId) };
}

/** Returns a new token for each use, because tokens expire after a short time. */
export async function exchangeToken(
  workspaces: WorkspaceLegDeps['workspaces'],
  workspaceId: string,
  appSessionId: string,
): Promise<string> {
  try {
    const { token } = await lifecycleStep(
      log,
      remoteCorrelation(appSessionId, workspaceId),
      'token-exchange',
      () => workspaces.exchangeWorkspaceToken(workspaceId),
      ({ expiresAt }) => (expiresAt === undefined ? {} : { expiresAt }),
    );
    return token;
  } catch (error) {
    return rethrowMissingKey(error);
  }
}
