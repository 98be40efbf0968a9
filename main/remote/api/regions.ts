// Selects the regional server of the Norvex web API that a credential belongs to.
import { testOrigin } from '@/main/core/testOrigin';
import { REGION_API_BASE_URLS } from '@/shared/constants/build';
import type { Credential } from '@/shared/types/account';

const US_API_BASE_URL = REGION_API_BASE_URLS.us;
const BASE_URL_OF_REGION = new Map<string, string>(Object.entries(REGION_API_BASE_URLS));

/** Returns an origin without a path. Only single sign-on credentials contain a region. */
export function apiBaseUrlForCredential(credential: Credential): string {
  const region = credential.type === 'oauth' ? credential.region?.trim().toLowerCase() : undefined;
  return testOrigin('VEXEL_TEST_NORVEX_API_URL') ?? BASE_URL_OF_REGION.get(region ?? '') ?? US_API_BASE_URL;
}
