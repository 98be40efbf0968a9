// The organization whose workspaces are used.
import { RemoteWorkspacesNotConfiguredError } from '@/main/core/errors';
import type { Organization } from '@/shared/types/account';
import type { AccountService } from '../api/accountService';

export async function resolveCurrentOrganization(
  account: Pick<AccountService, 'getCurrentOrganization'>,
): Promise<Organization> {
  const organization = await account.getCurrentOrganization();
  if (organization) return organization;
  throw new RemoteWorkspacesNotConfiguredError(
    'No Norvex organization could be resolved for the API key. Check the connection in Settings → Account, then retry.',
  );
}
