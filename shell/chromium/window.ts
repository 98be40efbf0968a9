// The window around the page: one running Chromium. Chromium reports hardly anything of its window by itself, so its
// place and state are asked for regularly, and whenever the page sees a change.
import { setTimeout as delay } from 'node:timers/promises';
import type { AppWindow, Display, Rectangle, Size, WindowEvents, WindowOptions } from '../contract';
import type { WindowReport } from '../wire';
import { appOrigins, isAppPage } from './addresses';
import { blankPage, windowArguments, type WindowArguments } from './browserArguments';
import { BrowserProcess, type BrowserOptions } from './browserProcess';
import type { Params, Session } from './connection';
import { Emitter } from './emitter';
import { ChromiumPage, type PageContext } from './page';
import { RequestServer, type SchemeRegistry } from './requests';

const POLL_MS = 500;

type State = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export interface WindowContext extends PageContext {
  schemes: SchemeRegistry;
  browser: Pick<BrowserOptions, 'program' | 'profileDir'> & Pick<WindowArguments, 'headless' | 'debugPort'>;
  /** Stands in the title bar until the first page is there. */
  title: string;
  /** What the page sees of the system's appearance, and the displays as the browser knows them. */
  onAppearance(dark: boolean): void;
  onDisplays(displays: Display[]): void;
  /** The browser ended before its window was there. */
  onFailedStart(complaint: string): void;
}

export class ChromiumWindow extends Emitter<WindowEvents> implements AppWindow {
  readonly page: ChromiumPage;
  /** Settles when no process of the window is left. */
  readonly gone: Promise<void>;
  private readonly process: Promise<BrowserProcess>;
  private windowId?: number;
  private browser?: Session;
  private session?: Session;
  private targetId = '';
  private poll?: NodeJS.Timeout;
  private destroyed = false;
  private ending = false;
  private commanding = false;
  private shown = false;

  private state: State = 'normal';
  /** What a minimised or full-screen window goes back to. */
  private stateBefore: State = 'normal';
  private bounds: Rectangle;
  private normalBounds: Rectangle;
  private contentSize: Size;
  private focused = false;
  /** Commands that came before the window was there, or while an earlier one is being carried out. */
  private commands: Promise<unknown>;

  constructor(
    private readonly options: WindowOptions,
    private readonly context: WindowContext,
  ) {
    super();
    const { x, y, width, height } = options;
    this.bounds = this.normalBounds = { x: x ?? 0, y: y ?? 0, width, height };
    this.contentSize = { width, height };
    const startPage = blankPage(context.title, options.backgroundColor);
    this.page = new ChromiumPage(context, startPage);
    this.page.own.set('window', (report: WindowReport) => this.onReport(report));
    this.page.once('loaded', () => this.showReady());

    const args = windowArguments({
      ...context.browser,
      hasDevServer: context.devServerUrl !== undefined,
      startPage,
      size: { width, height },
      ...(x !== undefined && y !== undefined && { position: { x, y } }),
    });
    this.process = BrowserProcess.start({ ...context.browser, args });
    const there = this.process.then((process) => this.connect(process));
    this.commands = there;
    there.catch(() => {});
    this.gone = this.process.then(async (process) => {
      const complaint = await process.ended;
      if (!this.session && !this.ending) context.onFailedStart(complaint);
      this.onClosed();
    });
    this.gone.catch((error: unknown) => context.onFailedStart(String(error)));
  }

  // --- Start and end

  /** Settles when the browser's window is there and can be commanded. */
  private connect({ connection }: BrowserProcess): Promise<void> {
    const { browser } = connection;
    this.browser = browser;
    return new Promise((resolve) => {
      const onTarget = ({ targetInfo }: Params) => {
        const { targetId, type, url, openerId } = targetInfo as TargetInfo;
        if (type !== 'page' || targetId === this.targetId) return;
        if (!this.targetId) {
          // Some browsers have pages of their own from the start.
          if (!url.startsWith('data:')) return;
          this.targetId = targetId;
          this.attach(browser).then(resolve, (error: unknown) => {
            if (!this.ending && !this.destroyed) this.context.onFailedStart(String(error));
          });
        } else if (openerId === this.targetId) {
          // The page opened a window past all that keeps it from doing so.
          browser.tell('Target.closeTarget', { targetId });
          this.page.requestWindow(url);
        } else if (isStrayWindow(url)) {
          browser.tell('Target.closeTarget', { targetId });
          this.focus();
        }
      };
      browser.on('Target.targetCreated', onTarget);
      browser.on('Target.targetInfoChanged', (params) => {
        if (!this.targetId) onTarget(params);
      });
      browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
        if (targetId === this.targetId) this.page.onCrashed(String(status), Number(errorCode));
      });
      browser.on('Target.targetDestroyed', ({ targetId }) => {
        if (targetId === this.targetId) this.onClosed();
      });
      browser.tell('Target.setDiscoverTargets', { discover: true });
    });
  }

  private async attach(browser: Session): Promise<void> {
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId: this.targetId, flatten: true });
    const session = browser.sibling(String(sessionId));
    this.session = session;
    const connected = this.page.connect(session, this.targetId);
    // Awaited below, unless the window goes before that.
    connected.catch(() => {});
    const takeBody = (path: string) => this.page.takeBody(path);
    const requests = new RequestServer(
      this.context.schemes,
      this.context.devServerUrl,
      connected,
      takeBody,
      this.context.warn,
    );
    requests.serve(session);
    this.watchInnerDocuments(session, requests);
    session.on('Page.lifecycleEvent', ({ name }) => {
      if (name === 'firstContentfulPaint') this.showReady();
    });
    const permissions = ['clipboardReadWrite', 'clipboardSanitizedWrite', 'notifications'];
    for (const origin of appOrigins(this.context.devServerUrl))
      browser.tell('Browser.grantPermissions', { origin, permissions });
    void this.readDisplays(session);
    const { windowId, bounds } = await browser.send('Browser.getWindowForTarget', { targetId: this.targetId });
    const { left: x, top: y, width, height } = bounds as WindowBounds;
    this.windowId = Number(windowId);
    this.bounds = this.normalBounds = { x, y, width, height };
    if (this.options.maximized) {
      await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'maximized' } });
    }
    await Promise.all([connected, this.refresh()]);
    this.poll = setInterval(() => void this.refresh(), POLL_MS);
  }

  /** Documents of other origins and workers are targets of their own, and wait until their requests can be answered. */
  private watchInnerDocuments(session: Session, requests: RequestServer): void {
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const inner = session.sibling(String(sessionId));
      requests.serve(inner);
      if ((targetInfo as TargetInfo).type === 'iframe') {
        inner.tell('Page.enable');
        inner.tell('Page.addScriptToEvaluateOnNewDocument', {
          source: this.context.bridgeScript,
          runImmediately: true,
        });
      }
      this.watchInnerDocuments(inner, requests);
      inner.tell('Runtime.runIfWaitingForDebugger');
    });
    session.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
  }

  private showReady(): void {
    // The start page paints too, and has no address.
    if (this.shown || !this.page.getUrl()) return;
    this.shown = true;
    this.emit('ready-to-show', undefined);
  }

  private onClosed(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    clearInterval(this.poll);
    this.page.destroy();
    // On macOS a browser lives on without a window.
    void this.end();
    this.emit('closed', undefined);
  }

  /** Ends the window and its processes, by force if they don't answer. */
  async end(): Promise<void> {
    this.ending = true;
    await (await this.process).end();
  }

  async listProcesses(): Promise<{ type: string; id: number }[]> {
    const answer = await this.browser?.send('SystemInfo.getProcessInfo').catch(() => undefined);
    return (answer?.processInfo as { type: string; id: number }[] | undefined) ?? [];
  }

  // --- What is known of it

  isDestroyed(): boolean {
    return this.destroyed;
  }

  isFocused(): boolean {
    return this.focused && !this.destroyed;
  }

  isMinimized(): boolean {
    return this.state === 'minimized';
  }

  isMaximized(): boolean {
    return this.state === 'maximized' || (this.state !== 'normal' && this.stateBefore === 'maximized');
  }

  isFullScreen(): boolean {
    return this.state === 'fullscreen';
  }

  getBounds(): Rectangle {
    return { ...this.bounds };
  }

  getNormalBounds(): Rectangle {
    return { ...this.normalBounds };
  }

  getContentSize(): Size {
    return { ...this.contentSize };
  }

  private onReport({ focused, dark, width, height }: WindowReport): void {
    void this.readZoom();
    this.contentSize = { width, height };
    this.context.onAppearance(dark);
    if (focused !== this.focused) {
      this.focused = focused;
      this.emit(focused ? 'focus' : 'blur', undefined);
    }
    void this.refresh();
  }

  private async refresh(): Promise<void> {
    // In the middle of a command the window passes through states that are nobody's business.
    if (this.windowId === undefined || this.destroyed || this.commanding) return;
    try {
      const { left: x, top: y, width, height, windowState } = await this.readBounds();
      // A minimised window has no place of its own.
      this.take(windowState === 'minimized' ? this.bounds : { x, y, width, height }, windowState);
    } catch {
      // The window is going; the next events tell.
    }
  }

  private async readBounds(): Promise<WindowBounds> {
    const { bounds } = await this.browser!.send('Browser.getWindowBounds', { windowId: this.windowId });
    return bounds as WindowBounds;
  }

  private async readZoom(): Promise<void> {
    const metrics = await this.session?.send('Page.getLayoutMetrics').catch(() => undefined);
    const zoom = (metrics?.cssVisualViewport as { zoom?: number } | undefined)?.zoom;
    if (zoom) this.page.setZoomFactor(zoom);
  }

  private async readDisplays(session: Session): Promise<void> {
    // Older browsers don't tell.
    const { screenInfos } = await session.send('Emulation.getScreenInfos').catch(() => ({ screenInfos: undefined }));
    if (screenInfos) this.context.onDisplays((screenInfos as ScreenInfo[]).map(toDisplay));
  }

  private take(bounds: Rectangle, state: State): void {
    const before = { bounds: this.bounds, state: this.state };
    this.bounds = bounds;
    this.state = state;
    if (state === 'normal') this.normalBounds = bounds;
    if (state !== before.state) {
      if (state === 'minimized' || state === 'fullscreen') this.stateBefore = before.state;
      if (before.state === 'fullscreen') this.emit('leave-full-screen', undefined);
      if (state === 'fullscreen') this.emit('enter-full-screen', undefined);
      if (state === 'maximized' && before.state === 'normal') this.emit('maximize', undefined);
      if (state === 'normal' && before.state === 'maximized') this.emit('unmaximize', undefined);
    }
    if (bounds.x !== before.bounds.x || bounds.y !== before.bounds.y) {
      if (this.session) void this.readDisplays(this.session);
      this.emit('move', undefined);
    }
    if (bounds.width !== before.bounds.width || bounds.height !== before.bounds.height) this.emit('resize', undefined);
  }

  // --- Commands

  show(): void {
    if (this.state === 'minimized') this.restore();
  }

  focus(): void {
    this.page.bringToFront();
  }

  minimize(): void {
    this.setState('minimized');
  }

  restore(): void {
    if (this.state === 'minimized') this.setState(this.stateBefore);
  }

  maximize(): void {
    this.setState('maximized');
  }

  unmaximize(): void {
    if (this.state === 'maximized') this.setState('normal');
  }

  setFullScreen(on: boolean): void {
    if (on) this.setState('fullscreen');
    else if (this.state === 'fullscreen') this.setState(this.stateBefore);
  }

  setBounds({ x, y, width, height }: Partial<Rectangle>): void {
    this.command(async (set) => {
      if (this.state !== 'normal') await set({ windowState: 'normal' });
      await set({ left: x, top: y, width, height });
    });
  }

  close(): void {
    if (this.targetId) this.browser?.tell('Target.closeTarget', { targetId: this.targetId });
    else void this.end();
  }

  private setState(state: State): void {
    this.command(async (set) => {
      if (state === this.state) return;
      let now = this.state;
      // From minimised and full screen Chromium goes elsewhere only by way of the normal state, and the desktop takes
      // its time; it may also bring back a maximised window at once.
      if (now === 'minimized' || now === 'fullscreen') {
        const before = now;
        await set({ windowState: 'normal' });
        for (let tries = 0; now === before && tries < 40; tries += 1) {
          await delay(25);
          now = (await this.readBounds()).windowState;
        }
      }
      if (now !== state) await set({ windowState: state });
    });
  }

  private command(run: (set: (bounds: Params) => Promise<unknown>) => Promise<unknown>): void {
    this.commands = this.commands.then(async () => {
      if (this.destroyed) return;
      this.commanding = true;
      try {
        await run((bounds) => this.browser!.send('Browser.setWindowBounds', { windowId: this.windowId, bounds }));
      } catch (error) {
        this.context.warn('window command failed', { error: String(error) });
      }
      this.commanding = false;
      await this.refresh();
    });
  }
}

/**
 * The browser opens a window of its own when the user clicks on a notification whose page has crashed, and for the
 * "Settings" that some desktops offer on each notification.
 */
const isStrayWindow = (url: string): boolean => isAppPage(url, undefined) || /^\w+:\/\/settings\//.test(url);

interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
  openerId?: string;
}

interface WindowBounds {
  left: number;
  top: number;
  width: number;
  height: number;
  windowState: State;
}

interface ScreenInfo {
  left: number;
  top: number;
  width: number;
  height: number;
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
  devicePixelRatio: number;
}

function toDisplay(screen: ScreenInfo): Display {
  return {
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
    scaleFactor: screen.devicePixelRatio,
  };
}
