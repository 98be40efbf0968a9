// Determines the organization whose workspaces are used. If there is none, the error tells the user what to do.
import { RemoteWorkspacesNotConfiguredError } from '@/main/core/errors';
import type { Organization } from '@/shared/types/account';
import type { AccountService } from '../api/accountService';
import { isMissingApiKey } from '../api/norvexApiError';

export async function resolveCurrentOrganization(
  account: Pick<AccountService, 'getCurrentOrganization'>,
): Promise<Organization> {
  const organization = await account.getCurrentOrganization();
  if (organization) return organization;
  throw new RemoteWorkspacesNotConfiguredError(
    'No Norvex organization could be resolved for the API key. Check the connection in Settings → Account, then retry.',
  );
}

/** Throws the given error, or, if the API key is missing, one that tells the user what to do. */
export function rethrowMissingKey(error: unknown): never {
  if (!isMissingApiKey(error)) throw error;
  throw new RemoteWorkspacesNotConfiguredError(
    'No Norvex API key is configured. Log in to Vexel in Settings → Account, then retry.',
    error,
  );
}
