// Which deployment of the Norvex web API a credential belongs to.
import { createLogger } from '@/main/core/logging';
import { IS_PACKAGED, REGION_API_BASE_URLS } from '@/shared/constants/build';
import type { Credential } from '@/shared/types/account';

const log = createLogger('norvexApi');

const US_API_BASE_URL = REGION_API_BASE_URLS.us;
const BASE_URL_OF_REGION = new Map<string, string>(Object.entries(REGION_API_BASE_URLS));
const LOOPBACK_HOSTS = new Set(['127.0.0.1', '[::1]', 'localhost']);

/** A bare origin. Only a single-sign-on credential knows its region. */
export function apiBaseUrlForCredential(credential: Credential): string {
  const region = credential.type === 'oauth' ? credential.region?.trim().toLowerCase() : undefined;
  return testOrigin() ?? BASE_URL_OF_REGION.get(region ?? '') ?? US_API_BASE_URL;
}

let warnedOf: string | undefined;

/** Stands for every region in tests and the demo. Credentials go there, so it must be on this machine. */
function testOrigin(): string | undefined {
  const value = process.env.VEXEL_TEST_NORVEX_API_URL;
  if (IS_PACKAGED || !value) return undefined;
  const url = URL.canParse(value) ? new URL(value) : undefined;
  if (url && /^https?:$/.test(url.protocol) && LOOPBACK_HOSTS.has(url.hostname)) return url.origin;
  if (warnedOf !== value) log.warn('VEXEL_TEST_NORVEX_API_URL is ignored: it must name a loopback origin');
  warnedOf = value;
  return undefined;
}
