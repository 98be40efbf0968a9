// What every road to a workspace begins with: it is woken, its address is read, and a fresh token is exchanged.
import { createLogger } from '@/main/core/logging';
import type { AccountService } from '../api/accountService';
import { remoteCorrelation } from '../correlation';
import { failWithoutKey, resolveCurrentOrganization } from '../workspaces/currentOrganization';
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

export async function resolveWorkspaceLegs(
  { account, workspaces }: WorkspaceLegDeps,
  workspaceId: string,
  appSessionId: string,
): Promise<WorkspaceLegs> {
  const correlation = remoteCorrelation(appSessionId, workspaceId);
  const organization = resolveCurrentOrganization(account);
  const [workspace] = await Promise.all([
    lifecycleStep(log, correlation, 'workspace-resolve', async () =>
      workspaces.getRemoteWorkspace((await organization).id, workspaceId),
    ),
    organization.then(({ id }) =>
      lifecycleStep(log, correlation, 'workspace-resume', () => workspaces.resumeWorkspace(id, workspaceId)),
    ),
  ]);
  return { workspace, token: await exchangeToken(workspaces, workspaceId, appSessionId) };
}

/** A new one for each use: it lives for a short time only. */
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
    return failWithoutKey(error);
  }
}
