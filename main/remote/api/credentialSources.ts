// The sources of credentials for the Norvex web API, in order of precedence: the environment, the agent's settings
// file, and the agent's single sign-on.
import fs from 'node:fs/promises';
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { withDeadline } from '@/main/core/withDeadline';
import type { SsoCredential } from '@/shared/acp/results';
import type { Credential, CredentialSource } from '@/shared/types/account';
import { asText, isRecord } from '@/shared/utils/unknownValues';

const log = createLogger('norvexApi');

export const CREDENTIAL_SOURCE_ENV = 'env VEXEL_API_KEY';
const CREDENTIAL_SOURCE_CLI_CONFIG = 'config.json apiKey';
const CREDENTIAL_SOURCE_SSO = 'SSO (harness sso_credential)';
const CREDENTIAL_SOURCE_FIRST = 'first-credential';

/** A cached token is replaced this long before it expires. */
const SSO_EXPIRY_SKEW_MS = 60_000;
/** After a failure, the agent is not asked again for this long. */
const SSO_FAILURE_TTL_MS = 15_000;
/** All requests wait for the same load, so an agent that never responds must not block them forever. */
const SSO_LOAD_TIMEOUT_MS = 10_000;

export function constantCredentialSource(key: string, source: string): CredentialSource {
  return { source, current: async () => ({ type: 'apiKey', key }) };
}

/** Reads the file on every call, so that changes take effect immediately. */
export function cliConfigCredentialSource(configPath: string): CredentialSource {
  return {
    source: CREDENTIAL_SOURCE_CLI_CONFIG,
    async current() {
      // A missing or invalid file means that there is no key.
      const config = await fs
        .readFile(configPath, 'utf8')
        .then((text): unknown => JSON.parse(text))
        .catch(() => undefined);
      if (!isRecord(config)) return undefined;
      const key = asText(config.api_key)?.trim() || asText(config.apiKey)?.trim();
      return key ? { type: 'apiKey', key } : undefined;
    },
  };
}

export function ssoCredentialSource(load: () => Promise<SsoCredential>, now = Date.now): Required<CredentialSource> {
  /** The cached result: a credential, or undefined after a failure. */
  let known: { credential: Credential | undefined; until: number } | undefined;
  let loading: Promise<Credential | undefined> | undefined;
  let generation = 0;

  async function ask(): Promise<NonNullable<typeof known>> {
    try {
      const exported = await withDeadline(SSO_LOAD_TIMEOUT_MS, load(), 'the harness did not answer');
      const { credential: token, orgId, region, expiry } = exported;
      return { credential: { type: 'oauth', token, orgId, region }, until: Date.parse(expiry) - SSO_EXPIRY_SKEW_MS };
    } catch (error) {
      log.info(`sso credential unavailable: ${loggedMessage(error)}`);
      return { credential: undefined, until: now() + SSO_FAILURE_TTL_MS };
    }
  }

  async function refresh(): Promise<Credential | undefined> {
    const began = generation;
    const answer = await ask();
    loading = undefined;
    // After an invalidation, the result may belong to the previous user, so don't cache it.
    if (began === generation) known = answer;
    return answer.credential;
  }

  return {
    source: CREDENTIAL_SOURCE_SSO,
    current: async () => (known && now() < known.until ? known.credential : (loading ??= refresh())),
    invalidate() {
      known = undefined;
      generation += 1;
    },
  };
}

/** Uses the first source that returns a credential. */
export function firstCredentialSource(sources: CredentialSource[]): Required<CredentialSource> {
  let logged: string | undefined;
  return {
    source: CREDENTIAL_SOURCE_FIRST,
    async current() {
      for (const candidate of sources) {
        const credential = await candidate.current();
        if (!credential) continue;
        if (logged !== candidate.source) log.info(`credential selected: ${candidate.source}`);
        logged = candidate.source;
        return credential;
      }
      logged = undefined;
      return undefined;
    },
    invalidate() {
      for (const candidate of sources) candidate.invalidate?.();
    },
  };
}
