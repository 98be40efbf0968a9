// Reads the current organization for decisions that would be harmful if made for the wrong one.
import { isDeepStrictEqual } from 'node:util';
import type { CredentialSource, Organization } from '@/shared/types/account';
import type { AccountService } from './accountService';

/**
 * The returned function resolves to undefined if the credential changes during the read, or if single sign-on uses
 * another organization.
 */
export function createCurrentOrganizationReader(
  account: Pick<AccountService, 'getCurrentOrganization'>,
  credentials: Pick<CredentialSource, 'current'>,
): () => Promise<Organization | undefined> {
  return async () => {
    const credential = await credentials.current();
    const organization = await account.getCurrentOrganization();
    if (!isDeepStrictEqual(credential, await credentials.current())) return undefined;
    return credential?.type === 'oauth' && credential.orgId !== organization?.id ? undefined : organization;
  };
}
