// Decides what the pages of embedded views may load, and closes the windows that they open. All requests of their
// browser, including those of frames and workers, are handled here, so nothing can bypass the rules.
import type { Session } from '../connection';
import { fulfill, type SchemeRegistry } from '../requests';
import type { ViewAddresses } from './viewAddresses';
import type { ViewFrames } from './viewFrames';

/** What the rules for requests need to know about a view's page. */
export interface BrowsedPage {
  frames: ViewFrames;
  /** Whether the page may open another document. */
  mayNavigate(browserUrl: string): boolean;
  /** Called when its process has ended; the status is Chromium's name for the reason. */
  onCrashed(status: string, exitCode: number): void;
}

interface PausedRequest {
  requestId: string;
  request: { url: string; method: string; headers: Record<string, string> };
  resourceType: string;
  frameId: string;
  /** Set if the request is paused after the server's response has arrived. */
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
  /** Keyed by the id of the page's main frame. */
  private readonly pages = new Map<string, BrowsedPage>();
  /** The windows that pages have opened. They are closed immediately, and their requests are not sent. */
  private readonly openedWindows = new Set<string>();

  constructor(
    private readonly browser: Session,
    private readonly context: ViewRequestsContext,
  ) {}

  /**
   * `startPage` is the first address of each view's page. Any page that begins with another address is a window that a
   * page has opened.
   */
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
    // If a server asks for a name and password, cancel. Otherwise, the browser would show a dialog that nobody can see,
    // and the page would never load. The page then shows the server's own response.
    browser.on('Fetch.authRequired', ({ requestId }) =>
      browser.tell('Fetch.continueWithAuth', { requestId, authChallengeResponse: { response: 'CancelAuth' } }),
    );
    browser.on('Target.targetCreated', ({ targetInfo }) => {
      const { targetId, type, url, browserContextId: owner } = targetInfo as TargetInfo;
      if (type !== 'page' || owner !== browserContextId || url === startPage) return;
      this.openedWindows.add(targetId);
      browser.tell('Target.closeTarget', { targetId });
    });
    browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      this.pages.get(String(targetId))?.onCrashed(String(status), Number(errorCode)),
    );
    browser.on('Target.targetDestroyed', ({ targetId }) => {
      this.openedWindows.delete(String(targetId));
      this.pages.delete(String(targetId));
    });
    const patterns = [
      { urlPattern: '*', resourceType: 'Document' },
      { urlPattern: '*', resourceType: 'Document', requestStage: 'Response' },
      ...context.addresses.patterns().map((urlPattern) => ({ urlPattern })),
    ];
    await Promise.all([
      browser.send('Fetch.enable', { patterns, handleAuthRequests: true }),
      // Watch only pages, not workers. The browser is so slow at reporting workers that a page which starts many of
      // them would block all others.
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
    if (this.openedWindows.has(frameId) || page?.mayNavigate(request.url) === false)
      return this.refuse(paused, 'Aborted');

    const url = addresses.toApp(request.url);
    if (url === request.url) return this.browser.tell('Fetch.continueRequest', { requestId });
    // A link to another top-level folder must be redirected to that folder's own site.
    const rightPlace = addresses.toBrowser(url);
    if (page && rightPlace !== request.url) {
      return fulfill(this.browser, requestId, { status: 302, headers: { location: rightPlace }, body: '' });
    }
    const frames = [...this.pages.values()].map((one) => one.frames).find((one) => one.has(frameId));
    if (!page) await frames?.arrival;
    const documentUrl = frames?.documentOf(frameId);
    // Refuse requests of workers whose document is gone, because what they may read depends on the document.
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
