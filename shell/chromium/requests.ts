// Answers the page's requests for the application's own addresses, without any network access or certificate.
import type { SchemeDeclaration, SchemeRequest, SchemeResponse, Schemes } from '../contract';
import { BODY_PATH } from '../wire';
import { requestPatterns, toAppUrl } from './addresses';
import type { Session } from './connection';
import { toBase64 } from './pageStream';

type Handler = (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>;
type HeaderRewrite = (headers: Record<string, string>, url: string) => Record<string, string>;

interface PausedRequest {
  requestId: string;
  request: { url: string; method: string; headers: Record<string, string> };
  /** Set if the request is paused after the server's response has arrived. */
  responseStatusCode?: number;
  responseHeaders?: { name: string; value: string }[];
}

export class SchemeRegistry implements Schemes {
  readonly declared = new Map<string, SchemeDeclaration['privileges']>();
  private readonly handlers = new Map<string, Handler>();
  headerRewrite?: HeaderRewrite;

  declare(declarations: SchemeDeclaration[]): void {
    for (const { scheme, privileges } of declarations) this.declared.set(scheme, privileges);
  }

  handle(scheme: string, handler: Handler): void {
    if (!this.declared.has(scheme))
      throw new Error(`The scheme "${scheme}" was not declared before the shell was ready.`);
    this.handlers.set(scheme, handler);
  }

  rewriteDevServerHeaders(rewrite: HeaderRewrite): void {
    this.headerRewrite = rewrite;
  }

  async answer(request: SchemeRequest): Promise<SchemeResponse> {
    const scheme = request.url.slice(0, request.url.indexOf(':'));
    const handler = this.handlers.get(scheme);
    if (!handler) return { status: 404, headers: { 'content-type': 'text/plain' }, body: 'Not found' };
    const response = await handler(request);
    // The header below also lets documents without their own origin load from this scheme.
    if (!this.declared.get(scheme)?.cors) return response;
    return { ...response, headers: { 'access-control-allow-origin': '*', ...response.headers } };
  }
}

export class RequestServer {
  private readonly devOrigin?: string;

  constructor(
    private readonly schemes: SchemeRegistry,
    devServerUrl: string | undefined,
    /** Requests are answered only after this has resolved. The page may send its first requests earlier. */
    private readonly ready: Promise<unknown>,
    private readonly takeBody: (path: string) => Uint8Array | undefined | Promise<Uint8Array | undefined>,
    private readonly warn: (message: string, properties: Record<string, unknown>) => void,
  ) {
    if (devServerUrl) this.devOrigin = new URL(devServerUrl).origin;
  }

  serve(session: Session): void {
    const patterns: { urlPattern: string; requestStage?: string; resourceType?: string }[] = [
      ...this.schemes.declared.keys(),
    ]
      .flatMap(requestPatterns)
      .map((urlPattern) => ({ urlPattern }));
    if (this.devOrigin) {
      patterns.push(
        { urlPattern: `${this.devOrigin}${BODY_PATH}*` },
        { urlPattern: `${this.devOrigin}/*`, requestStage: 'Response', resourceType: 'Document' },
      );
    }
    session.on('Fetch.requestPaused', (params) => {
      const paused = params as unknown as PausedRequest;
      this.answer(session, paused).catch((error: unknown) => {
        this.warn('request failed', { url: toAppUrl(paused.request.url), error: String(error) });
        session.tell('Fetch.failRequest', { requestId: paused.requestId, errorReason: 'Failed' });
      });
    });
    session.tell('Fetch.enable', { patterns });
  }

  private async answer(session: Session, paused: PausedRequest): Promise<void> {
    const { requestId, request, responseStatusCode, responseHeaders } = paused;
    await this.ready;
    if (responseStatusCode !== undefined) {
      const { body, base64Encoded } = await session.send('Fetch.getResponseBody', { requestId });
      const headers = Object.fromEntries((responseHeaders ?? []).map(({ name, value }) => [name, value]));
      // The response must be replaced completely, because the browser has already read the policy in the original
      // headers.
      session.tell('Fetch.fulfillRequest', {
        requestId,
        responseCode: responseStatusCode,
        responseHeaders: headerList(this.schemes.headerRewrite?.(headers, request.url) ?? headers),
        body: base64Encoded ? body : Buffer.from(String(body)).toString('base64'),
      });
      return;
    }
    const { pathname } = new URL(request.url);
    const response = pathname.startsWith(BODY_PATH)
      ? await this.answerBody(pathname)
      : await this.schemes.answer({ url: toAppUrl(request.url), method: request.method, headers: request.headers });
    fulfill(session, requestId, response);
  }

  private async answerBody(path: string): Promise<SchemeResponse> {
    const body = await this.takeBody(path);
    return { status: body ? 200 : 404, headers: { 'content-type': 'application/octet-stream' }, body: body ?? '' };
  }
}

/** Answers a request that is paused. */
export function fulfill(session: Session, requestId: string, { status, headers, body }: SchemeResponse): void {
  session.tell('Fetch.fulfillRequest', {
    requestId,
    responseCode: status,
    responseHeaders: headerList(headers),
    body: toBase64(typeof body === 'string' ? Buffer.from(body) : body),
  });
}

const headerList = (headers: Record<string, string>) =>
  Object.entries(headers).map(([name, value]) => ({ name, value }));
