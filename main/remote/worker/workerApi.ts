// Authenticated JSON requests to the worker, which is the service that runs the sessions in a remote workspace.
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { LOOPBACK_HOSTS } from '@/main/core/testOrigin';
import { isRecord } from '@/shared/utils/unknownValues';
import { defaultHttpTransport, type HttpResponse, type HttpTransport } from '../api/httpTransport';

const log = createLogger('remoteWorkspaces.workerApi');

export const DEFAULT_TIMEOUT_MS = 5000;
const MAX_DETAIL_CHARS = 200;

/** "unreachable" means that there was no response at all; "generic" is everything else. The message is for the log. */
export class WorkerApiError extends Error {
  override readonly name = 'WorkerApiError';

  constructor(
    readonly kind: 'generic' | 'unreachable',
    message: string,
    cause?: unknown,
  ) {
    super(message, cause === undefined ? undefined : { cause });
  }
}

export const isWorkerApiError = (value: unknown): value is WorkerApiError => value instanceof WorkerApiError;

/** The base URL of the worker's API. `workspaceUri` may have no scheme, and may contain a path. */
export function workerBase(workspaceUri: string): string {
  const address = /^[a-z][a-z\d+.-]*:\/\//i.test(workspaceUri)
    ? workspaceUri.replace(/^wss:/i, 'https:').replace(/^ws:/i, 'http:')
    : `https://${workspaceUri}`;
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (url?.protocol !== 'https:' && url?.protocol !== 'http:') {
    throw new WorkerApiError('generic', `worker base cannot be derived from uri: ${workspaceUri}`);
  }
  if (url.protocol === 'http:' && !LOOPBACK_HOSTS.has(url.hostname)) {
    const message = `plaintext worker traffic is loopback-only, not '${url.hostname}' — give the workspace an https/wss uri (ADR-0097, ADR-0007)`;
    throw new WorkerApiError('generic', message);
  }
  url.search = '';
  url.hash = '';
  return url.href.replace(/\/+$/, '');
}

/** The base URL of the worker's WebSockets. */
export const workerWebSocketBase = (workspaceUri: string): string => workerBase(workspaceUri).replace(/^http/, 'ws');

interface WorkerRequest {
  method: 'GET' | 'POST';
  base: string;
  path: string;
  token: string;
  jsonBody?: Record<string, unknown>;
  timeoutMs?: number;
}

export class RemoteWorkspaceWorkerApi {
  constructor(private readonly options: { transport?: HttpTransport; timeoutMs?: number } = {}) {}

  /** Returns the parsed response. The caller must validate it. */
  async sendJson(
    base: string,
    path: string,
    token: string,
    jsonBody: Record<string, unknown>,
    expectedStatus: number,
    timeoutMs?: number,
  ): Promise<unknown> {
    const response = await this.request({ method: 'POST', base, path, token, jsonBody, timeoutMs });
    return readBody(response, expectedStatus);
  }

  /** Returns null if the worker responds with 404. */
  async readJson(
    base: string,
    path: string,
    token: string,
    expectedStatus: number,
  ): Promise<Record<string, unknown> | null> {
    const response = await this.request({ method: 'GET', base, path, token });
    if (response.status === 404) return null;
    const body = await readBody(response, expectedStatus);
    if (isRecord(body)) return body;
    throw new WorkerApiError('generic', 'the worker body is not a JSON object');
  }

  /** Returns the status of any response. */
  async probeStatus(base: string, path: string, token: string): Promise<number> {
    return (await this.request({ method: 'GET', base, path, token })).status;
  }

  private async request({ method, base, path, token, jsonBody, timeoutMs }: WorkerRequest): Promise<HttpResponse> {
    const { transport = defaultHttpTransport, timeoutMs: defaultTimeoutMs = DEFAULT_TIMEOUT_MS } = this.options;
    const asked = `${method} ${base}${path}`;
    log.debug(asked);
    const started = Date.now();
    try {
      const response = await transport(`${base}${path}`, {
        method,
        headers: {
          Authorization: `Bearer ${token}`,
          Accept: 'application/json',
          ...(jsonBody && { 'Content-Type': 'application/json' }),
        },
        ...(jsonBody && { body: JSON.stringify(jsonBody) }),
        signal: AbortSignal.timeout(timeoutMs ?? defaultTimeoutMs),
      });
      log.debug(`${asked} -> ${response.status} (${Date.now() - started}ms)`);
      return response;
    } catch (cause) {
      if (isMissingResponse(cause)) {
        throw new WorkerApiError('unreachable', `the worker at ${base} did not answer (timeout or refusal)`, cause);
      }
      throw new WorkerApiError('generic', `the transport itself failed: ${errorMessage(cause)}`, cause);
    }
  }
}

/** Recognises how `fetch` reports a timeout, a network error, and a connection that is lost during the response. */
const isMissingResponse = (error: unknown): boolean =>
  error instanceof Error &&
  (error.name === 'TimeoutError' || error.name === 'AbortError' || /^(fetch failed|terminated)$/.test(error.message));

async function readBody(response: HttpResponse, expectedStatus: number): Promise<unknown> {
  const { status } = response;
  if (!response.ok) {
    const detail = (await response.text().catch(() => '')).slice(0, MAX_DETAIL_CHARS);
    throw new WorkerApiError('generic', `the worker answered HTTP ${status}${detail && ` — ${detail}`}`);
  }
  const body = await response.json().catch((cause: unknown) => {
    throw new WorkerApiError('generic', 'the worker body is not JSON', cause);
  });
  if (status === expectedStatus) return body;
  throw new WorkerApiError('generic', `the worker answered HTTP ${status}, expected ${expectedStatus}`);
}
