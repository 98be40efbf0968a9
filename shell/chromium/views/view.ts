// An embedded view: its page in the views' browser, its position in the window, and its state.
import type { AppearanceName, Rectangle, Shortcut, Unsubscribe, View, ViewEvents } from '../../contract';
import type { InsideMessages } from '../../viewWire';
import type { Session } from '../connection';
import { Emitter } from '../emitter';
import type { ChromiumWindow } from '../window';
import { GONE_REASONS } from '../page';
import { PageProcess } from '../pageProcess';
import { InsidePort } from './insidePort';
import { ViewDialogs } from './viewDialogs';
import type { ViewDevTools } from './viewDevTools';
import { ViewFiles, type ChooseFiles } from './viewFiles';
import { ViewFrames } from './viewFrames';
import { ViewNavigation } from './viewNavigation';
import { ViewPickers } from './viewPickers';
import type { ViewRequestsContext } from './viewRequests';
import { ViewRest } from './viewRest';
import type { ViewClipboard } from './viewClipboard';
import { ViewInput } from './viewInput';
import { ViewScreen } from './viewScreen';
import type { ViewBrowser } from './viewBrowser';

export interface ViewContext extends ViewRequestsContext {
  /** Returns the script that runs in every document of a view, in a world that the document can't access. */
  insideScript(): string;
  chooseFiles: ChooseFiles;
}

const NOWHERE: Rectangle = { x: 0, y: 0, width: 0, height: 0 };

export class ChromiumView extends Emitter<ViewEvents> implements View {
  onDestroyed?: () => void;
  /**
   * The page in the views' browser. Unset if the browser could not start or has died, until the next `load` or
   * `reload`.
   */
  private page?: Promise<Session>;
  private readonly navigation: ViewNavigation;
  /** The address that was requested but has not been reached yet. */
  private wanted = '';
  private readonly screen: ViewScreen;
  private readonly rest = new ViewRest();
  private readonly process = new PageProcess();
  private devTools?: ViewDevTools;
  private createDevTools?: () => ViewDevTools;
  private readonly input: ViewInput;
  private readonly pickers: ViewPickers;
  private readonly dialogs: ViewDialogs;
  private readonly keys: Unsubscribe[] = [];
  private bounds = NOWHERE;
  private appearance: AppearanceName = 'light';
  private shown = false;
  private destroyed = false;

  constructor(
    private readonly id: number,
    private readonly window: ChromiumWindow,
    private readonly browser: ViewBrowser,
    clipboard: ViewClipboard,
    private readonly context: ViewContext,
  ) {
    super();
    this.screen = new ViewScreen(id, window.page);
    this.navigation = new ViewNavigation(context.addresses, {
      loading: (isLoading) => this.emit('loading', { isLoading }),
      navigated: (url) => {
        this.wanted = '';
        this.emit('navigated', { url });
      },
      navigatedWithin: (url) => this.emit('navigated-within', { url }),
      newWindow: (url) => this.emit('new-window', { url }),
      allows: (url) => this.allows('will-navigate', { url }),
    });
    this.input = new ViewInput(id, window.page, clipboard, () => {
      this.dialogs.onGesture();
      this.emit('gesture', undefined);
    });
    this.pickers = new ViewPickers(id, window.page, this.input);
    const toApp = (url: string) => context.addresses.toApp(url);
    // The user's answer returns the focus to the page. Set this now, because the page may immediately open a file
    // dialog, which it can do only with the focus.
    this.dialogs = new ViewDialogs(id, window.page, toApp, () => (this.input.hasFocus = true));
    // Create the page now, so that the first document appears sooner.
    this.begin();
  }

  isDestroyed(): boolean {
    return this.destroyed;
  }

  getUrl(): string {
    return this.navigation.url;
  }

  getTitle(): string {
    return this.navigation.title;
  }

  canGoBack(): boolean {
    return this.navigation.canGoBack;
  }

  canGoForward(): boolean {
    return this.navigation.canGoForward;
  }

  load(url: string): void {
    this.wanted = url;
    this.begin();
    this.command(() => this.navigation.load(url));
  }

  goBack(): void {
    this.command(() => this.navigation.go(-1));
  }

  goForward(): void {
    this.command(() => this.navigation.go(1));
  }

  reload(): void {
    if (this.page && !this.navigation.isEmpty && this.getUrl()) this.command(() => this.navigation.reload());
    else if (this.wanted || this.getUrl()) this.load(this.wanted || this.getUrl());
  }

  stop(): void {
    this.command((page) => page.tell('Page.stopLoading'));
  }

  setBounds(bounds: Rectangle): void {
    this.bounds = bounds;
    if (this.shown) this.place();
  }

  getBounds(): Rectangle {
    return { ...this.bounds };
  }

  show(): void {
    this.shown = true;
    this.rest.wake(true);
    this.place();
  }

  hide(): void {
    this.shown = false;
    this.rest.wake(false);
    this.screen.place(undefined);
  }

  isShown(): boolean {
    return this.shown;
  }

  setAppearance(appearance: AppearanceName): void {
    this.appearance = appearance;
    this.command((page) => this.sendAppearance(page));
  }

  private sendAppearance(page: Session): void {
    page.tell('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value: this.appearance }] });
  }

  interceptKey(shortcut: Shortcut, handler: () => void): Unsubscribe {
    const stop = this.window.page.watchShortcut(shortcut, true, handler, this.id);
    this.keys.push(stop);
    return stop;
  }

  /** Runs one of the standard editing commands on the element that has the focus in the view. */
  edit(command: string): void {
    this.input.edit(command);
  }

  openDevTools(): void {
    this.command(() => {
      if (this.devTools) return this.devTools.focus();
      this.devTools = this.createDevTools?.();
    });
  }

  async capture(): Promise<Uint8Array> {
    if (!this.page) throw new Error('The view has no page.');
    const { data } = await (await this.page).send('Page.captureScreenshot', { format: 'png' });
    return Buffer.from(String(data), 'base64');
  }

  getPid(): number | undefined {
    return this.process.read();
  }

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.screen.end();
    this.input.end();
    this.pickers.end();
    this.dialogs.end();
    this.process.forget();
    for (const stop of this.keys) stop();
    this.command((page) => page.tell('Page.close'));
    void this.devTools?.end();
    this.onDestroyed?.();
  }

  /** Called if the browser of all views has died, or could not create a page. */
  onBrowserEnded(): void {
    if (!this.page) return;
    this.page = undefined;
    this.screen.disconnect();
    void this.devTools?.end();
    this.onGone('crashed', 1);
  }

  protected override emit<Name extends keyof ViewEvents>(event: Name, details: ViewEvents[Name]): void {
    if (!this.destroyed) super.emit(event, details);
  }

  private place(): void {
    this.screen.place(this.bounds);
    this.dialogs.draw();
  }

  private onMenu({ at = this.input.pointer, ...request }: InsideMessages['menu']): void {
    if (!this.input.hasFocus) return;
    const zoom = this.window.page.getZoomFactor();
    this.emit('context-menu', {
      ...request,
      x: (this.bounds.x + at.x) / zoom,
      y: (this.bounds.y + at.y) / zoom,
      linkUrl: this.context.addresses.toApp(request.linkUrl),
      pageUrl: this.getUrl(),
    });
  }

  private onGone(status: string, exitCode: number): void {
    this.process.forget();
    this.dialogs.disconnect();
    void this.navigation.end().then(() => {
      // Don't report the loss of a page that had no address yet. The next `load` creates a new one.
      if (this.wanted || this.getUrl()) this.emit('gone', { reason: GONE_REASONS[status] ?? 'crashed', exitCode });
    });
  }

  // --- The page in the browser

  private begin(): void {
    if (this.page) return;
    const page = (this.page = this.open());
    page.catch(() => page === this.page && this.onBrowserEnded());
  }

  /**
   * Runs a command as soon as the page exists, after all earlier ones. If there is no page, or it can't be created, the
   * command is dropped.
   */
  private command(run: (page: Session) => void): void {
    this.page?.then(run).catch(() => {});
  }

  private async open(): Promise<Session> {
    const opened = await this.browser.open();
    const { browser, requests, scaleFactor } = opened;
    const targetId = await opened.createPage();
    this.createDevTools = () => opened.openDevTools(targetId, () => (this.devTools = undefined));
    const session = await browser.attach(targetId);
    this.navigation.connect(session, targetId);
    this.process.connect(session, targetId);
    const inside = new InsidePort(this.context.insideScript());
    inside.on('title', (title) => {
      if (this.navigation.setTitle(String(title))) this.emit('title-changed', { title: this.getTitle() });
    });
    this.input.connect(session, inside);
    this.pickers.connect(session, inside);
    this.dialogs.connect(session);
    inside.on('menu', (request) => this.onMenu(request));
    const files = new ViewFiles(async (options) => (this.input.hasFocus ? this.context.chooseFiles(options) : []));
    const frames = new ViewFrames(targetId, (frame) => {
      this.navigation.watchRequests(frame);
      return Promise.all([inside.open(frame), files.open(frame)]);
    });
    requests.add(targetId, {
      frames,
      mayNavigate: (url) => this.navigation.mayNavigate(url),
      onCrashed: (status, exitCode) => {
        this.input.discardWaiting();
        if (!this.navigation.onCrashed()) this.onGone(status, exitCode);
      },
    });
    // Replaces the real security keys with an empty virtual set. Otherwise, signing in with a passkey would open a
    // dialog that nobody can see and that blocks all input.
    session.tell('WebAuthn.enable');
    await Promise.all([frames.open(session), this.rest.connect(browser, session, targetId)]);
    this.screen.connect(session, targetId, scaleFactor);
    this.sendAppearance(session);
    return session;
  }
}
