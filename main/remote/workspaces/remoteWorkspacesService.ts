// Lists the remote workspaces that the user can choose from.
import { RemoteWorkspacesNotConfiguredError } from '@/main/core/errors';
import { IS_PACKAGED } from '@/shared/constants/build';
import type { RemoteWorkspaceSummary } from '@/shared/types/remoteWorkspaces';
import type { AccountService } from '../api/accountService';
import type { NorvexApiClient } from '../api/norvexApiClient';
import { rethrowMissingKey } from './currentOrganization';
import { RemoteWorkspacesClient } from './remoteWorkspacesClient';

export interface RemoteWorkspacesSource {
  listRemoteWorkspaces(): Promise<RemoteWorkspaceSummary[]>;
}

export class RemoteWorkspacesService implements RemoteWorkspacesSource {
  constructor(
    private readonly account: Pick<AccountService, 'getCurrentOrganization' | 'getProfile'>,
    private readonly client: Pick<RemoteWorkspacesClient, 'listRemoteWorkspaces'>,
  ) {}

  async listRemoteWorkspaces(): Promise<RemoteWorkspaceSummary[]> {
    try {
      const organization = await this.account.getCurrentOrganization();
      if (!organization) throw notResolved('organization');
      const profile = await this.account.getProfile();
      if (!profile) throw notResolved('user profile');
      return await this.client.listRemoteWorkspaces(organization.id, profile.id);
    } catch (error) {
      return rethrowMissingKey(error);
    }
  }
}

const notResolved = (what: string): RemoteWorkspacesNotConfiguredError =>
  new RemoteWorkspacesNotConfiguredError(
    `No Norvex ${what} could be resolved for the current credential. Check the connection in Settings → Account, then retry.`,
  );

/** In an unpackaged build, tests can provide the list in a file. */
export function makeRemoteWorkspacesSource(
  norvexApi: NorvexApiClient,
  account: AccountService,
): RemoteWorkspacesSource {
  const controlFile = IS_PACKAGED ? undefined : process.env.VEXEL_TEST_REMOTE_WORKSPACES_CONTROL;
  if (!controlFile) return new RemoteWorkspacesService(account, new RemoteWorkspacesClient(norvexApi));
  return {
    async listRemoteWorkspaces() {
      const { StubRemoteWorkspacesSource } = await import('./stubRemoteWorkspacesSource');
      return new StubRemoteWorkspacesSource(controlFile).listRemoteWorkspaces();
    },
  };
}
