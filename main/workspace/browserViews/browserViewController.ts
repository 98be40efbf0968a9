// The view of one browser tab: its position in the window, its navigation, and what its page may open outside the
// application. The pages that it shows are not trusted.
import { reportChildExit } from '@/main/core/diagnostics/reportRules';
import { createLogger } from '@/main/core/logging';
import { openLink } from '@/main/core/openLink';
import { VEXEL_FILE_SCHEME } from '@/shared/constants/schemes';
import type { BrowserNavState, CssRectangle } from '@/shared/types/browserViews';
import { isSafeExternalUrl, normalizeUrl } from '@/shared/utils/externalUrl';
import type { AppWindow, Rectangle, Shell, Unsubscribe, View } from '@/shell/contract';
import type { HtmlPreviewWatcher } from './htmlPreviewWatcher';
import { attachViewContextMenu } from './viewContextMenu';

const log = createLogger('browserView');

export const EMPTY_NAV_STATE: BrowserNavState = { url: '', canGoBack: false, canGoForward: false };

const NOWHERE: Rectangle = { x: 0, y: 0, width: 0, height: 0 };

export type ViewEvent =
  | { type: 'browserLoading'; isLoading: boolean }
  | ({ type: 'browserNavState' } & BrowserNavState);

export type ViewShell = Pick<Shell, 'clipboard' | 'menus' | 'system' | 'views'>;

export interface BrowserViewOptions {
  shell: ViewShell;
  watcher: Pick<HtmlPreviewWatcher, 'watchPage'>;
}

export interface Screenshot {
  /** The view's position in the window. */
  bounds: Rectangle;
  dataUrl: string;
}

/** A preview only shows the session's files. Web pages that it links to open in the user's browser. */
const shouldDelegateExternally = (from: string, to: string): boolean =>
  from.startsWith(`${VEXEL_FILE_SCHEME}://`) && /^https?:\/\//i.test(to);

export class BrowserViewController {
  private view: View | null = null;
  private win: AppWindow | null = null;
  private stopFollowingZoom: Unsubscribe | null = null;
  private lastCssBounds: CssRectangle | null = null;
  /** Ends the watch of the previewed file. */
  private htmlWatch: (() => void) | null = null;
  private watchedUrl = '';
  /** Counts the documents that were loaded into the view. */
  private navSeq = 0;
  /**
   * Each click or key press of the user allows one address to be opened outside the application. Otherwise a script
   * could open any number.
   */
  private mayOpenOutside = false;
  private isGone = false;

  constructor(
    private readonly emit: (event: ViewEvent) => void,
    private readonly opts: BrowserViewOptions,
  ) {}

  attach(win: AppWindow): void {
    const view = this.opts.shell.views.create(win);
    this.win = win;
    this.view = view;
    this.wireEvents(view);
    this.stopFollowingZoom = win.page.on('zoom-changed', () => {
      if (this.lastCssBounds) this.applyCssBounds(this.lastCssBounds);
    });
    attachViewContextMenu(view, win, this.opts.shell);
  }

  /** Also ends the view's page. */
  detach(): void {
    this.navSeq += 1;
    this.setHtmlWatch(null);
    this.stopFollowingZoom?.();
    this.stopFollowingZoom = null;
    this.lastCssBounds = null;
    this.view?.destroy();
    this.view = null;
    this.win = null;
  }

  private wireEvents(view: View): void {
    view.on('loading', ({ isLoading }) => {
      this.emit({ type: 'browserLoading', isLoading });
      if (!isLoading) this.emitNavState();
    });
    view.on('navigated', ({ url }) => {
      this.isGone = false;
      // The click belonged to the previous document.
      this.mayOpenOutside = false;
      void this.followPreview(url);
      this.emitNavState();
    });
    view.on('navigated-within', () => this.emitNavState());
    view.on('title-changed', () => this.emitNavState());
    view.on('gone', (end) => {
      reportChildExit('browser view', end);
      this.isGone = true;
      // Nothing else reports the end of loading after a crash.
      this.emit({ type: 'browserLoading', isLoading: false });
      this.emitNavState();
    });
    view.on('gesture', () => {
      this.mayOpenOutside = true;
    });
    view.on('will-navigate', (navigation) => {
      if (!shouldDelegateExternally(view.getUrl(), navigation.url)) return;
      navigation.preventDefault();
      this.openOutside(navigation.url);
    });
    view.on('new-window', ({ url }) => {
      if (isSafeExternalUrl(url)) this.openOutside(url);
    });
    view.interceptKey({ key: 'r', ctrlOrCmd: true, alt: false }, () => view.reload());
  }

  private openOutside(url: string): void {
    if (!this.mayOpenOutside) return;
    this.mayOpenOutside = false;
    openLink(this.opts.shell.system, url).catch((error: unknown) => log.warn('link could not be opened', error));
  }

  /** Reloads a preview when its file is saved. */
  private async followPreview(url: string): Promise<void> {
    // After a reload, the watch goes on.
    if (this.htmlWatch && url === this.watchedUrl) return;
    this.watchedUrl = url;
    const seq = ++this.navSeq;
    const stop = await this.opts.watcher.watchPage(url, () => this.reload());
    if (seq === this.navSeq) this.setHtmlWatch(stop);
    else stop?.();
  }

  private setHtmlWatch(stop: (() => void) | null): void {
    this.htmlWatch?.();
    this.htmlWatch = stop;
  }

  private emitNavState(): void {
    this.emit({ type: 'browserNavState', ...this.getNavState() });
  }

  show(): void {
    this.view?.show();
  }

  hide(): void {
    this.view?.setBounds(NOWHERE);
    this.view?.hide();
  }

  setBounds(rect: CssRectangle): void {
    this.lastCssBounds = rect;
    this.applyCssBounds(rect);
  }

  /** The page measures in CSS pixels, which grow with its zoom. The view is clipped to the window. */
  private applyCssBounds({ x, y, width, height }: CssRectangle): void {
    if (!this.view || !this.win) return;
    const zoom = this.win.page.getZoomFactor();
    const content = this.win.getContentSize();
    const edge = (at: number, end: number) => Math.min(Math.max(Math.round(at * zoom), 0), Math.round(end * zoom));
    const [left, right] = [edge(x, content.width), edge(x + width, content.width)];
    const [top, bottom] = [edge(y, content.height), edge(y + height, content.height)];
    this.view.setBounds({ x: left, y: top, width: Math.max(0, right - left), height: Math.max(0, bottom - top) });
  }

  /** The result is reported through events. */
  loadURL(text: string): void {
    if (!this.view) return;
    // A view without a page needs a moment before it reports that it is loading.
    if (this.isGone || !this.view.getUrl()) this.emit({ type: 'browserLoading', isLoading: true });
    this.view.load(normalizeUrl(text));
  }

  goBack(): void {
    if (this.view?.canGoBack()) this.view.goBack();
  }

  goForward(): void {
    if (this.view?.canGoForward()) this.view.goForward();
  }

  reload(): void {
    if (this.isGone) this.emit({ type: 'browserLoading', isLoading: true });
    this.view?.reload();
  }

  stop(): void {
    this.view?.stop();
  }

  openDevTools(): void {
    this.view?.openDevTools();
  }

  getNavState(): BrowserNavState {
    if (!this.view) return EMPTY_NAV_STATE;
    const title = this.view.getTitle();
    return {
      url: this.view.getUrl(),
      canGoBack: this.view.canGoBack(),
      canGoForward: this.view.canGoForward(),
      ...(title && { title }),
      ...(this.isGone && { isGone: true }),
    };
  }

  /** Returns null if the view is not visible. */
  async captureScreenshot(): Promise<Screenshot | null> {
    if (!this.view?.isShown()) return null;
    const bounds = this.view.getBounds();
    if (bounds.width === 0 || bounds.height === 0) return null;
    const png = await this.view.capture().catch(() => null);
    return png && { bounds, dataUrl: `data:image/png;base64,${Buffer.from(png).toString('base64')}` };
  }

  getPid(): number | undefined {
    return this.view?.getPid();
  }
}
