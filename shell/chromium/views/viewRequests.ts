// What the pages of embedded views may load, and the windows that they may not open. One place hears every request of
// their browser, those of frames and workers too, so nothing gets past it.
import type { Session } from '../connection';
import { fulfill, type SchemeRegistry } from '../requests';
import type { ViewAddresses } from './viewAddresses';
import type { ViewFrames } from './viewFrames';

/** A view's page, as its browser deals with it. */
export interface BrowsedPage {
  frames: ViewFrames;
  /** Whether the page may go to another document. */
  mayNavigate(browserUrl: string): boolean;
  /** Its process ended; the reason in Chromium's words. */
  onCrashed(status: string, exitCode: number): void;
}

interface PausedRequest {
  requestId: string;
  request: { url: string; method: string; headers: Record<string, string> };
  resourceType: string;
  frameId: string;
  /** Present when the answer of the network is being held. */
  responseStatusCode?: number;
  responseErrorReason?: string;
}

interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
  browserContextId: string;
}

export interface ViewRequestsContext {
  schemes: SchemeRegistry;
  addresses: ViewAddresses;
  warn(message: string, properties?: Record<string, unknown>): void;
}

export class ViewRequests {
  /** By their main frames. */
  private readonly pages = new Map<string, BrowsedPage>();
  /** Windows that pages opened; they are closed at once, and what they ask for is not sent. */
  private readonly strangers = new Set<string>();

  constructor(
    private readonly browser: Session,
    private readonly context: ViewRequestsContext,
  ) {}

  /** `startPage` is the first address of every view's page, and tells these from windows that pages open. */
  async open(browserContextId: string, startPage: string): Promise<void> {
    const { browser, context } = this;
    browser.on('Fetch.requestPaused', (params) => {
      const paused = params as unknown as PausedRequest;
      this.answer(paused).catch((error: unknown) => {
        context.warn('request of a view failed', {
          url: context.addresses.toApp(paused.request.url),
          error: String(error),
        });
        this.refuse(paused, 'Failed');
      });
    });
    // The browser would ask for a name and password in a dialog that nobody can see, and the page would never load.
    // When the question is cancelled, the page shows the server's own answer.
    browser.on('Fetch.authRequired', ({ requestId }) =>
      browser.tell('Fetch.continueWithAuth', { requestId, authChallengeResponse: { response: 'CancelAuth' } }),
    );
    browser.on('Target.targetCreated', ({ targetInfo }) => {
      const { targetId, type, url, browserContextId: owner } = targetInfo as TargetInfo;
      if (type !== 'page' || owner !== browserContextId || url === startPage) return;
      this.strangers.add(targetId);
      browser.tell('Target.closeTarget', { targetId });
    });
    browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      this.pages.get(String(targetId))?.onCrashed(String(status), Number(errorCode)),
    );
    browser.on('Target.targetDestroyed', ({ targetId }) => {
      this.strangers.delete(String(targetId));
      this.pages.delete(String(targetId));
    });
    const patterns = [
      { urlPattern: '*', resourceType: 'Document' },
      { urlPattern: '*', resourceType: 'Document', requestStage: 'Response' },
      ...context.addresses.patterns().map((urlPattern) => ({ urlPattern })),
    ];
    await Promise.all([
      browser.send('Fetch.enable', { patterns, handleAuthRequests: true }),
      // Of pages alone: to tell of workers keeps the browser so busy that a page which starts many would stop all others.
      browser.send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] }),
    ]);
  }

  add(mainFrame: string, page: BrowsedPage): void {
    this.pages.set(mainFrame, page);
  }

  private async answer(paused: PausedRequest): Promise<void> {
    const { requestId, request, resourceType, frameId } = paused;
    const { addresses, schemes } = this.context;
    const page = resourceType === 'Document' ? this.pages.get(frameId) : undefined;
    if (paused.responseStatusCode !== undefined || paused.responseErrorReason !== undefined) {
      page?.frames.expectDocument();
      return this.browser.tell('Fetch.continueRequest', { requestId });
    }
    if (this.strangers.has(frameId) || page?.mayNavigate(request.url) === false) return this.refuse(paused, 'Aborted');

    const url = addresses.toApp(request.url);
    if (url === request.url) return this.browser.tell('Fetch.continueRequest', { requestId });
    // A link to another top folder leads to the site of that one.
    const rightPlace = addresses.toBrowser(url);
    if (page && rightPlace !== request.url) {
      return fulfill(this.browser, requestId, { status: 302, headers: { location: rightPlace }, body: '' });
    }
    const frames = [...this.pages.values()].map((one) => one.frames).find((one) => one.has(frameId));
    if (!page) await frames?.arrival;
    const documentUrl = frames?.documentOf(frameId);
    // Workers that outlive their document have none that could answer for them.
    if (documentUrl === undefined) return this.refuse(paused, 'AccessDenied');
    const view = { documentUrl: addresses.toApp(documentUrl), isNavigation: page !== undefined };
    const { method, headers } = request;
    const response = await schemes.answer({ url, method, headers, view });
    page?.frames.expectDocument();
    fulfill(this.browser, requestId, response);
  }

  private refuse({ requestId }: PausedRequest, errorReason: string): void {
    this.browser.tell('Fetch.failRequest', { requestId, errorReason });
  }
}
