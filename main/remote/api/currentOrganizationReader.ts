// The organization for decisions that must not be made for the wrong one.
import { isDeepStrictEqual } from 'node:util';
import type { CredentialSource, Organization } from '@/shared/types/account';
import type { AccountService } from './accountService';

/** Reads nothing when the identity changes meanwhile, or when a single sign-on is for another organization. */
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
