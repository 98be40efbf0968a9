// Where a view's page is and was: kept here, so that every question is answered at once, and told in the order in which
// it happened.
import { setTimeout as delay } from 'node:timers/promises';
import type { Params, Session } from '../connection';
import type { ViewAddresses } from './viewAddresses';

export interface NavigationListener {
  loading(isLoading: boolean): void;
  navigated(url: string): void;
  navigatedWithin(url: string): void;
  newWindow(url: string): void;
  /** Whether the page may go where it wants to. */
  allows(url: string): boolean;
}

/** How often the browser is asked for a document that it does not know yet. */
const HISTORY_TRIES = 20;
const HISTORY_PAUSE_MS = 5;

/** A page that has not answered by then runs a script without end. */
const HUNG_MS = 1000;

/** The browser's new-tab page. "Back to safety" on a certificate warning goes there if the view has no history. */
const NEW_TAB = /^(?!https?:)\w+:\/\/new-?tab/;

const MISSING_FILE = `<!doctype html>
<meta name="color-scheme" content="light dark">
<style>
  body { font: 15px/1.5 system-ui, sans-serif; margin: 20vh auto; max-width: 30em; padding: 0 2em; text-align: center }
  p { opacity: 0.7 }
</style>
<h3>This file can't be shown</h3>
<p>It may have been moved or deleted. "Reload" tries again.</p>`;

interface Entry {
  id: number;
  url: string;
}

interface Frame {
  id: string;
  url: string;
  urlFragment?: string;
  /** Of a document that could not be loaded; an error page stands in its place. */
  unreachableUrl?: string;
}

export class ViewNavigation {
  url = '';
  title = '';
  /** No document stands there: the page is new, or its process has ended. */
  isEmpty = true;
  /** Present while the page's process is being ended for the next document. */
  private onKilled?: () => void;
  private isLoading = false;
  private hasFailed = false;
  private entries: Entry[] = [];
  private current = 0;
  /** The first document stands there, and the blank page before it is forgotten. */
  private hasBegun = false;
  /** Where the page itself, not the application, wants to go. It may change its mind before the first is asked for. */
  private readonly wanted = new Set<string>();
  private told: Promise<unknown> = Promise.resolve();
  /** Counts the documents and places within them. */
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
    // That of an error page is nobody's business.
    if (this.hasFailed || title === this.title) return false;
    this.title = title;
    return true;
  }

  /** A new page, whose history begins with its first document. */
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
      // The browser would name the address by which it knows the file.
      if (unreachableUrl !== undefined && address !== browserUrl) {
        session.tell('Page.setDocumentContent', { frameId: mainFrame, html: MISSING_FILE });
      }
      this.tell(() => this.listener.navigated(address), browserUrl);
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId !== mainFrame) return;
      const address = (this.url = this.addresses.toApp(String(url)));
      this.tell(() => this.listener.navigatedWithin(address), String(url));
    });
    session.on('Page.frameStartedLoading', ({ frameId }) => frameId === mainFrame && this.setLoading(true));
    session.on('Page.frameStoppedLoading', ({ frameId }) => frameId === mainFrame && this.setLoading(false));
  }

  /** What the page and its frames ask for; each has a session of its own. */
  watchRequests(session: Session): void {
    session.on('Page.windowOpen', ({ url }) => this.listener.newWindow(this.addresses.toApp(String(url))));
    session.on('Page.frameRequestedNavigation', ({ frameId, url, disposition }) => {
      const address = this.addresses.toApp(String(url));
      if (disposition === 'currentTab') {
        // Where a frame within it goes is not asked.
        if (frameId === this.mainFrame) this.wanted.add(withoutFragment(address));
      } else if (disposition !== 'download') this.listener.newWindow(address);
    });
  }

  /** The next document is asked for; the page's own wish is put to the application. */
  mayNavigate(browserUrl: string): boolean {
    const url = this.addresses.toApp(browserUrl);
    const isOwnWish = this.wanted.delete(withoutFragment(url));
    return !isOwnWish || this.listener.allows(url);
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
    // Two quick steps lead two documents back.
    this.current += steps;
    void this.leave('Page.navigateToHistoryEntry', { entryId: entry.id });
  }

  /** A script that never ends would not let the next document in, so its process ends first. */
  private async leave(method: string, params?: Params): Promise<void> {
    const { session } = this;
    if (!session) return;
    // The question would wait for whatever is still on its way, and for the answer to a box.
    session.tell('Page.stopLoading');
    session.tell('Page.handleJavaScriptDialog', { accept: false });
    const answer = session.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    if (!this.isEmpty && (await Promise.race([answer, delay(HUNG_MS, 'late', { ref: false })])) === 'late') {
      if (!this.onKilled) session.tell('Page.crash');
      // Of several wishes the last one counts.
      await new Promise<void>((resolve) => (this.onKilled = resolve));
    }
    session.tell(method, params);
  }

  /** The page's process has ended. Tells whether that was wanted here. */
  onCrashed(): boolean {
    const { onKilled } = this;
    this.isEmpty = true;
    this.onKilled = undefined;
    onKilled?.();
    return onKilled !== undefined;
  }

  /** The page is gone, and with it what it was loading. Settles when all that happened before has been told. */
  end(): Promise<unknown> {
    this.isEmpty = true;
    this.setLoading(false);
    return this.told;
  }

  private setLoading(isLoading: boolean): void {
    if (isLoading === this.isLoading) return;
    this.isLoading = isLoading;
    this.tell(() => this.listener.loading(isLoading));
  }

  /** Events follow each other, each told when the history knows of its document. */
  private tell(event: () => void, browserUrl?: string): void {
    const { session } = this;
    const visit = browserUrl === undefined ? this.visits : ++this.visits;
    this.told = this.told
      .then(() => (browserUrl !== undefined && session ? this.readHistory(session, browserUrl, visit) : undefined))
      .then(event);
  }

  private async readHistory(session: Session, browserUrl: string, visit: number): Promise<void> {
    // A page can go through many places in a moment, and the history is long: only the last of them matters.
    const isCurrent = () => session === this.session && visit === this.visits;
    // A page tells of its new document a moment before the browser has noted it, and while documents are being
    // exchanged there is no answer.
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
      // The browser begins with a blank page, and would go back to it.
      this.hasBegun = true;
      await session.send('Page.resetNavigationHistory').catch(() => {});
    }
  }
}

const withoutFragment = (url: string) => url.split('#')[0]!;
