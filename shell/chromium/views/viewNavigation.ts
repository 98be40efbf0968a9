// Tracks the address and the history of a view's page, so that they can be read without asking the browser. Events are
// reported in the order in which they happened.
import { setTimeout as delay } from 'node:timers/promises';
import type { Params, Session } from '../connection';
import type { ViewAddresses } from './viewAddresses';

export interface NavigationListener {
  loading(isLoading: boolean): void;
  navigated(url: string): void;
  navigatedWithin(url: string): void;
  newWindow(url: string): void;
  /** Whether the page may open this address. */
  allows(url: string): boolean;
}

/** How often to query the history for a document that the browser has not recorded yet. */
const HISTORY_TRIES = 20;
const HISTORY_PAUSE_MS = 5;

/** A page that has not answered after this time is running an endless script. */
const HUNG_TIMEOUT_MS = 1000;

/** The browser's new-tab page. "Back to safety" on a certificate warning opens it if the view has no history. */
const NEW_TAB = /^(?!https?:)\w+:\/\/new-?tab/;

const MISSING_FILE = `<!doctype html>
<meta name="color-scheme" content="light dark">
<style>
  body { font: 15px/1.5 system-ui, sans-serif; margin: 20vh auto; max-width: 30em; padding: 0 2em; text-align: center }
  p { opacity: 0.7 }
</style>
<h3>This file can't be shown</h3>
<p>It may have been moved or deleted. Reload to try again.</p>`;

interface Entry {
  id: number;
  url: string;
}

interface Frame {
  id: string;
  url: string;
  urlFragment?: string;
  /** Set if the document could not be loaded and an error page is shown instead. */
  unreachableUrl?: string;
}

export class ViewNavigation {
  url = '';
  title = '';
  /** True while there is no document, because the page is new or its process has ended. */
  isEmpty = true;
  /** Set while the page's process is being killed, so that the next document can be loaded. */
  private onKilled?: () => void;
  private isLoading = false;
  private hasFailed = false;
  private entries: Entry[] = [];
  private current = 0;
  /** Whether the first document is loaded and the blank page before it has been removed from the history. */
  private hasBegun = false;
  /**
   * The addresses that the page itself, not the application, wants to open. There can be several, because the page may
   * change its mind before the first request.
   */
  private readonly wanted = new Set<string>();
  private told: Promise<unknown> = Promise.resolve();
  /** Incremented for each new document or address within a document. */
  private visits = 0;
  private session?: Session;
  private mainFrame = '';

  constructor(
    private readonly addresses: ViewAddresses,
    private readonly listener: NavigationListener,
  ) {}

  get canGoBack(): boolean {
    return this.current > 0;
  }

  get canGoForward(): boolean {
    return this.current < this.entries.length - 1;
  }

  setTitle(title: string): boolean {
    // Ignore the title of an error page.
    if (this.hasFailed || title === this.title) return false;
    this.title = title;
    return true;
  }

  /** Connects a new page, whose history begins with its first document. */
  connect(session: Session, mainFrame: string): void {
    this.session = session;
    this.mainFrame = mainFrame;
    this.hasBegun = false;
    this.onKilled = undefined;
    this.entries = [];
    this.current = 0;
    session.on('Page.frameNavigated', ({ frame }) => {
      const { id, url, urlFragment = '', unreachableUrl } = frame as Frame;
      if (id !== mainFrame) return;
      this.isEmpty = false;
      this.hasFailed = unreachableUrl !== undefined;
      this.title = '';
      this.wanted.clear();
      const browserUrl = unreachableUrl ?? url + urlFragment;
      const address = (this.url = NEW_TAB.test(browserUrl) ? '' : this.addresses.toApp(browserUrl));
      // Replace the browser's error page, because it would show the internal address of the file.
      if (unreachableUrl !== undefined && address !== browserUrl) {
        session.tell('Page.setDocumentContent', { frameId: mainFrame, html: MISSING_FILE });
      }
      this.report(() => this.listener.navigated(address), browserUrl);
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId !== mainFrame) return;
      const address = (this.url = this.addresses.toApp(String(url)));
      this.report(() => this.listener.navigatedWithin(address), String(url));
    });
    session.on('Page.frameStartedLoading', ({ frameId }) => frameId === mainFrame && this.setLoading(true));
    session.on('Page.frameStoppedLoading', ({ frameId }) => frameId === mainFrame && this.setLoading(false));
  }

  /** Watches the requests of the page and its frames; each has its own session. */
  watchRequests(session: Session): void {
    session.on('Page.windowOpen', ({ url }) => this.listener.newWindow(this.addresses.toApp(String(url))));
    session.on('Page.frameRequestedNavigation', ({ frameId, url, disposition }) => {
      const address = this.addresses.toApp(String(url));
      if (disposition === 'currentTab') {
        // Only the page itself needs permission. Frames in it may open any document.
        if (frameId === this.mainFrame) this.wanted.add(withoutFragment(address));
      } else if (disposition !== 'download') this.listener.newWindow(address);
    });
  }

  /** Whether a document may be requested. If the page itself wants to open it, the application decides. */
  mayNavigate(browserUrl: string): boolean {
    const url = this.addresses.toApp(browserUrl);
    const isRequestedByPage = this.wanted.delete(withoutFragment(url));
    return !isRequestedByPage || this.listener.allows(url);
  }

  load(url: string): void {
    void this.leave('Page.navigate', { url: this.addresses.toBrowser(url) });
  }

  reload(): void {
    void this.leave('Page.reload');
  }

  go(steps: number): void {
    const entry = this.entries[this.current + steps];
    if (!entry) return;
    // Update this immediately, so that two quick steps go back two documents.
    this.current += steps;
    void this.leave('Page.navigateToHistoryEntry', { entryId: entry.id });
  }

  /**
   * Opens another document. If the page is running an endless script, which would block this, its process is killed
   * first.
   */
  private async leave(method: string, params?: Params): Promise<void> {
    const { session } = this;
    if (!session) return;
    // Stop loading and close dialogs first. Otherwise, the page could not answer the check below, although its script
    // isn't endless.
    session.tell('Page.stopLoading');
    session.tell('Page.handleJavaScriptDialog', { accept: false });
    const answer = session.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    if (!this.isEmpty && (await Promise.race([answer, delay(HUNG_TIMEOUT_MS, 'late', { ref: false })])) === 'late') {
      if (!this.onKilled) session.tell('Page.crash');
      // If another document is requested while the process is being killed, that request replaces `onKilled`, and this
      // one never continues.
      await new Promise<void>((resolve) => (this.onKilled = resolve));
    }
    session.tell(method, params);
  }

  /** Called when the page's process has ended. Returns whether `leave` has killed it. */
  onCrashed(): boolean {
    const { onKilled } = this;
    this.isEmpty = true;
    this.onKilled = undefined;
    onKilled?.();
    return onKilled !== undefined;
  }

  /** Called when the page is gone. Resolves when all earlier events have been reported. */
  end(): Promise<unknown> {
    this.isEmpty = true;
    this.setLoading(false);
    return this.told;
  }

  private setLoading(isLoading: boolean): void {
    if (isLoading === this.isLoading) return;
    this.isLoading = isLoading;
    this.report(() => this.listener.loading(isLoading));
  }

  /** Reports events one after the other. An event for a new document waits until the history contains that document. */
  private report(event: () => void, browserUrl?: string): void {
    const { session } = this;
    const visit = browserUrl === undefined ? this.visits : ++this.visits;
    this.told = this.told
      .then(() => (browserUrl !== undefined && session ? this.readHistory(session, browserUrl, visit) : undefined))
      .then(event);
  }

  private async readHistory(session: Session, browserUrl: string, visit: number): Promise<void> {
    // A page can change its address many times in a moment, and reading the history takes long, so read it only for the
    // last change.
    const isCurrent = () => session === this.session && visit === this.visits;
    // Try several times: a page reports its new document a moment before the browser adds it to the history, and the
    // command fails while documents are being replaced.
    for (let tries = 0; tries < HISTORY_TRIES && isCurrent(); tries += 1) {
      const history = await session.send('Page.getNavigationHistory').catch(() => undefined);
      const entries = (history?.entries ?? []) as Entry[];
      const current = Number(history?.currentIndex);
      if (entries[current]?.url !== browserUrl) {
        await delay(HISTORY_PAUSE_MS);
        continue;
      }
      this.entries = entries;
      this.current = current;
      if (this.hasBegun) return;
      // Remove the blank page at the beginning of the history. Otherwise, the user could go back to it.
      this.hasBegun = true;
      await session.send('Page.resetNavigationHistory').catch(() => {});
    }
  }
}

const withoutFragment = (url: string) => url.split('#')[0]!;
