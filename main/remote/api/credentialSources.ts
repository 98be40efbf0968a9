// Where a credential for the Norvex web API comes from: the environment, the harness's settings file, or the harness's
// single sign-on. The application asks them in that order.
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

/** A token is served until so long before it runs out. */
const SSO_EXPIRY_SKEW_MS = 60_000;
/** After a failure the harness is left alone for so long. */
const SSO_FAILURE_TTL_MS = 15_000;
/** Every request waits for the one load, so a harness that never answers must not hold them all. */
const SSO_LOAD_TIMEOUT_MS = 10_000;

export function constantCredentialSource(key: string, source: string): CredentialSource {
  return { source, current: async () => ({ type: 'apiKey', key }) };
}

/** Reads the file at every call, so that an edit counts at once. */
export function cliConfigCredentialSource(configPath: string): CredentialSource {
  return {
    source: CREDENTIAL_SOURCE_CLI_CONFIG,
    async current() {
      // A file that is missing or broken just holds no key.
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
  /** What is answered without asking the harness: a credential, or none after a failure. */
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
    // An answer that an invalidation overtook may be that of the identity before.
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

/** The first source that has a credential wins. */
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
