// Reads the signed-in user and the organization from the Norvex web API. Invalid responses count as missing.
import { z } from 'zod';
import type { CredentialSource, Organization, UserProfile } from '@/shared/types/account';
import type { NorvexApiClient } from './norvexApiClient';

const PROFILE_PATH = '/v1/me';
const ORGANIZATIONS_PATH = '/v1/organizations';
const VERIFY_API_KEY_PATH = '/vandrel/v1beta/api-keys:verify';

/**
 * Rejects the empty string as well as other types, so an id or a name that passes is never ''.
 */
const text = z.string().min(1);
/**
 * A bad optional field becomes undefined instead of failing the whole profile: a `name` of 7 or ''
 * is read as missing.
 */
const optionalText = text.optional().catch(undefined);
const profileSchema = z.object({ id: text, email: optionalText, username: optionalText, name: optionalText });
const organizationSchema = z.object({ id: text, name: text });
/**
 * Rows stay unchecked here, so one malformed row doesn't invalidate the list.
 */
const organizationListSchema = z.object({ organizations: z.array(z.unknown()) });
const verifiedKeySchema = z.object({ organizationId: text });

export class AccountClient {
  constructor(
    private readonly norvexApi: Pick<NorvexApiClient, 'readJson' | 'sendJson'>,
    private readonly credentials: CredentialSource,
  ) {}

  async me(): Promise<UserProfile | undefined> {
    // An invalid response yields undefined, but a failed request rejects, which `AccountService`
    // relies on to avoid caching it.
    const profile = profileSchema.safeParse(await this.norvexApi.readJson(PROFILE_PATH)).data;
    const email = profile?.email ?? profile?.username;
    return profile && email ? { id: profile.id, email, name: profile.name ?? '' } : undefined;
  }

  async currentOrganization(): Promise<Organization | undefined> {
    const credential = await this.credentials.current();
    // With no credential at all, the key branch runs too.
    return credential?.type === 'oauth' ? this.listedOrganization(credential.orgId) : this.organizationOfKey();
  }

  private async listedOrganization(orgId: string): Promise<Organization | undefined> {
    const list = organizationListSchema.safeParse(await this.norvexApi.readJson(ORGANIZATIONS_PATH)).data;
    const wanted = z.object({ id: z.literal(orgId) });
    // The first row with the right id decides. If it lacks a name, the result is undefined, even
    // if a later row with that id is complete.
    return organizationSchema.safeParse(list?.organizations.find((row) => wanted.safeParse(row).success)).data;
  }

  private async organizationOfKey(): Promise<Organization | undefined> {
    const key = verifiedKeySchema.safeParse(await this.norvexApi.sendJson(VERIFY_API_KEY_PATH, 'POST')).data;
    if (!key) return undefined;
    // Encoding keeps the id within one path segment: `a/b` becomes `a%2Fb`.
    const path = `${ORGANIZATIONS_PATH}/${encodeURIComponent(key.organizationId)}`;
    return organizationSchema.safeParse(await this.norvexApi.readJson(path)).data;
  }
}
