// The profile and the organization of the signed-in user, read once for each credential. After a failure, the next call
// tries again.
import { createLogger } from '@/main/core/logging';
import type { Organization, UserProfile } from '@/shared/types/account';
import type { AccountClient } from './accountClient';
import { isNorvexApiError } from './norvexApiError';
import type { PerCredentialCache } from './perCredentialCache';

const log = createLogger('account');

export interface AccountServiceParts {
  profileCache: PerCredentialCache<UserProfile>;
  orgCache: PerCredentialCache<Organization>;
  client: AccountClient;
  /** Called once for each credential whose profile was found. */
  onProfileResolved?(user: { id: string; email: string; username: string }): void;
}

export class AccountService {
  constructor(private readonly parts: AccountServiceParts) {}

  /** After a failure, the profile counts as missing. */
  async getProfile(): Promise<UserProfile | undefined> {
    const { profileCache, client, onProfileResolved } = this.parts;
    const { value, stored } = await profileCache.load('profile', () => client.me().catch(absent('profile')));
    try {
      if (stored && value) onProfileResolved?.({ id: value.id, email: value.email, username: value.name });
    } catch {
      // An error in the listener must not hide the profile.
    }
    return value;
  }

  /** Makes the next `getProfile` read the profile again and call `onProfileResolved` again. */
  forgetProfile(): void {
    this.parts.profileCache.clear();
  }

  /** After a failure, the organization counts as missing. */
  getCurrentOrganization(): Promise<Organization | undefined> {
    return this.findCurrentOrganization().catch(absent('organization'));
  }

  /** Rejects after a failure, for callers that need to know whether the user has an organization. */
  async findCurrentOrganization(): Promise<Organization | undefined> {
    const { orgCache, client } = this.parts;
    return (await orgCache.load('current', () => client.currentOrganization())).value;
  }
}

const absent =
  (what: string) =>
  (error: unknown): undefined => {
    if (isNorvexApiError(error)) log.info(`${what} lookup failed: ${error.kind}`);
    else log.error(`${what} lookup failed — unexpected`, error);
  };
