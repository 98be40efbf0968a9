// The organization whose workspaces are used, and what the user is told when there is nobody to use them for.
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

/** Fails with the error of a call, or for want of a key with what to do about it. */
export function failWithoutKey(error: unknown): never {
  if (!isMissingApiKey(error)) throw error;
  throw new RemoteWorkspacesNotConfiguredError(
    'No Norvex API key is configured. Log in to Vexel in Settings → Account, then retry.',
    error,
  );
}
