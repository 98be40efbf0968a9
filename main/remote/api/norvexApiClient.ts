// The client for the Norvex web API. It sends the current credential only to that credential's region, limits the time
// of each attempt, and converts every failure into a `NorvexApiError`.
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { ORGANIZATION_HEADER } from '@/shared/constants/build';
import type { Credential, CredentialSource } from '@/shared/types/account';
import { defaultHttpTransport, type HttpResponse, type HttpTransport } from './httpTransport';
import { NorvexApiError } from './norvexApiError';
import { apiBaseUrlForCredential } from './regions';

const log = createLogger('norvexApi');

const DEFAULT_TIMEOUT_MS = 5000;
const SECRET_PARAM_KEY = /token|key|secret|password/i;

const REMEDIES: Record<Credential['type'], string> = {
  oauth: 'The SSO session credential was rejected — sign in again in Settings → Account, then retry.',
  apiKey: 'Check the API key in Settings, then retry.',
};

interface ApiRequest {
  /** Includes the query, and starts with a slash. */
  path: string;
  method: 'GET' | 'POST' | 'DELETE';
  jsonBody?: Record<string, unknown>;
}

export interface NorvexApiClientOptions {
  credentials: CredentialSource;
  transport?: HttpTransport;
  /** Applies to each attempt. */
  timeoutMs?: number;
}

export class NorvexApiClient {
  constructor(private readonly options: NorvexApiClientOptions) {}

  /** Returns the parsed body. The caller must validate it. */
  readJson(path: string): Promise<unknown> {
    return this.request({ path, method: 'GET' });
  }

  sendJson(path: string, method: 'POST' | 'DELETE', jsonBody?: Record<string, unknown>): Promise<unknown> {
    return this.request({ path, method, jsonBody });
  }

  private async request(request: ApiRequest): Promise<unknown> {
    const { path } = request;
    const credential = await this.options.credentials.current();
    if (!credential || (credential.type === 'apiKey' && !credential.key)) {
      throw new NorvexApiError(
        'missing-api-key',
        `No Norvex credential resolved for ${path}. Log in to Vexel in Settings → Account, then retry.`,
      );
    }
    let response = await this.attempt(request, credential);
    if (response.status === 401 && credential.type === 'oauth') {
      this.options.credentials.invalidate?.();
      const fresh = await this.options.credentials.current();
      if (fresh?.type === 'oauth' && fresh.token !== credential.token) response = await this.attempt(request, fresh);
    }
    if (!response.ok) throw await refusal(response, path, credential);
    return response.json().catch((cause: unknown) => {
      const message = `Norvex returned an unexpected response for ${path}: the body is not JSON.`;
      throw new NorvexApiError('invalid-response', message, { cause });
    });
  }

  private async attempt({ path, method, jsonBody }: ApiRequest, credential: Credential): Promise<HttpResponse> {
    const { transport = defaultHttpTransport, timeoutMs = DEFAULT_TIMEOUT_MS } = this.options;
    const url = urlWithin(apiBaseUrlForCredential(credential), path);
    const headers = {
      ...credentialHeaders(credential),
      Accept: 'application/json',
      ...(jsonBody && { 'Content-Type': 'application/json' }),
    };
    const asked = `${method} ${redactQuerySecrets(url)}`;
    log.debug(`${asked} (credential: ${credential.type})`);
    const started = Date.now();
    try {
      const body = jsonBody && { body: JSON.stringify(jsonBody) };
      const response = await transport(url, { method, headers, ...body, signal: AbortSignal.timeout(timeoutMs) });
      log.debug(`${asked} -> ${response.status} (${Date.now() - started}ms)`);
      return response;
    } catch (cause) {
      throw new NorvexApiError(
        'unreachable',
        `Couldn't reach the Norvex API (${path}): ${errorMessage(cause)}. Check your network connection and retry.`,
        { cause },
      );
    }
  }
}

function urlWithin(baseUrl: string, path: string): string {
  const url = URL.canParse(path, baseUrl) ? new URL(path, baseUrl) : undefined;
  if (url?.origin === baseUrl) return url.href;
  throw new NorvexApiError('invalid-response', `Refusing to send Norvex credentials to ${url?.origin ?? path}.`);
}

function credentialHeaders(credential: Credential): Record<string, string> {
  if (credential.type === 'apiKey') return { 'X-API-Key': credential.key };
  // Without the organization header, the API would use the identity provider's default organization instead of the
  // selected one.
  return {
    Authorization: `Bearer ${credential.token}`,
    ...(credential.orgId && { [ORGANIZATION_HEADER]: credential.orgId }),
  };
}

async function refusal(response: HttpResponse, path: string, credential: Credential): Promise<NorvexApiError> {
  const { status } = response;
  const details = await response.json().catch(() => undefined);
  if (status === 401 || status === 403) {
    const message = `Norvex rejected the credential (HTTP ${status}) for ${path}. ${REMEDIES[credential.type]}`;
    return new NorvexApiError('auth', message, { status, details });
  }
  const message = `Norvex API request failed (HTTP ${status}) for ${path}. Retry — if it keeps failing, check the Norvex status page.`;
  return new NorvexApiError('http', message, { status, details });
}

/** Redacts secrets in a URL, so that it can be logged. */
export function redactQuerySecrets(url: string): string {
  const queryStart = url.indexOf('?') + 1;
  if (queryStart === 0) return url;
  const pairs = url
    .slice(queryStart)
    .split('&')
    .map((pair) => {
      const [key = ''] = pair.split('=', 1);
      return key !== pair && SECRET_PARAM_KEY.test(key) ? `${key}=<REDACTED>` : pair;
    });
  return url.slice(0, queryStart) + pairs.join('&');
}
