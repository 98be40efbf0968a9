// The window around the page: its position and state, and the commands that change them. Chromium reports hardly
// anything about its window, so the window is queried regularly, and whenever the page notices a change.
import { setTimeout as delay } from 'node:timers/promises';
import type { AppWindow, Display, Rectangle, Size, WindowEvents, WindowOptions } from '../contract';
import type { WindowReport } from '../wire';
import type { Params, Session } from './connection';
import { Emitter } from './emitter';
import type { ChromiumPage } from './page';
import { WindowBrowser, type WindowBrowserContext } from './windowBrowser';

/**
 * The interval can be this long, because the page reports every change except that of the position. Each query wakes an
 * idle computer.
 */
const POLL_MS = 2000;
/** If the size has not changed for this long, the user has stopped dragging. */
const SETTLED_MS = 300;

/** In this histogram, Chromium counts how often each of its accessibility modes has been turned on. */
const AX_MODE_HISTOGRAM = 'Accessibility.ModeFlag';
/**
 * Screen readers need this mode. Other programs that read the window, such as password managers, turn on only the first
 * two modes.
 */
const EXTENDED_PROPERTIES_MODE = 3;

type State = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export interface WindowContext extends WindowBrowserContext {
  /** Called with the system's appearance as seen by the page, and with the displays as reported by the browser. */
  onAppearance(dark: boolean): void;
  onDisplays(displays: Display[]): void;
}

export class ChromiumWindow extends Emitter<WindowEvents> implements AppWindow {
  readonly browser: WindowBrowser;
  readonly page: ChromiumPage;
  /** The browser's side of the window, once it exists. */
  private target?: { browser: Session; session: Session; windowId: unknown };
  private poll?: NodeJS.Timeout;
  private growing?: NodeJS.Timeout;
  private isCommandRunning = false;
  private shown = false;

  private state: State = 'normal';
  /** The state to which a minimised or full-screen window returns. */
  private stateBefore: State = 'normal';
  private bounds: Rectangle;
  private normalBounds: Rectangle;
  private contentSize: Size;
  private focused = false;
  /** Resolves when all commands so far have run. They run one after the other, as soon as the window exists. */
  private commands: Promise<unknown>;

  constructor(
    private readonly options: WindowOptions,
    private readonly context: WindowContext,
  ) {
    super();
    const { x, y, width, height } = options;
    this.bounds = this.normalBounds = { x: x ?? 0, y: y ?? 0, width, height };
    this.contentSize = { width, height };
    this.browser = new WindowBrowser(
      options,
      context,
      (...opened) => this.onOpened(...opened),
      () => this.onClosed(),
    );
    this.commands = this.browser.opened;
    this.page = this.browser.page;
    this.page.own.set('window', (report: WindowReport) => this.onReport(report));
    this.page.once('loaded', () => this.showReady());
  }

  private async onOpened(browser: Session, session: Session, targetId: string): Promise<void> {
    session.on('Page.lifecycleEvent', ({ name }) => {
      if (name === 'firstContentfulPaint') this.showReady();
    });
    void this.readDisplays(session);
    const { windowId, bounds } = await browser.send('Browser.getWindowForTarget', { targetId });
    const { left: x, top: y, width, height } = bounds as WindowBounds;
    this.target = { browser, session, windowId };
    this.bounds = this.normalBounds = { x, y, width, height };
    if (this.options.maximized) {
      await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'maximized' } });
    }
    await this.refresh();
    this.growToMinSize();
    this.poll = setInterval(() => void this.refresh(), POLL_MS);
  }

  private showReady(): void {
    // Ignore the start page, which also paints, but has no address.
    if (this.shown || !this.page.getUrl()) return;
    this.shown = true;
    this.emit('ready-to-show', undefined);
  }

  private onClosed(): void {
    clearInterval(this.poll);
    clearTimeout(this.growing);
    this.emit('closed', undefined);
  }

  // --- State

  isDestroyed(): boolean {
    return this.page.isDestroyed();
  }

  isFocused(): boolean {
    return this.focused && !this.isDestroyed();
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

  async hasScreenReader(): Promise<boolean> {
    // The histogram doesn't exist until a mode is turned on, and the query fails until then.
    const question = this.target?.browser.send('Browser.getHistogram', { name: AX_MODE_HISTOGRAM });
    const answer = await question?.catch(() => undefined);
    const { buckets = [] } = (answer?.histogram ?? {}) as { buckets?: { low: number }[] };
    return buckets.some(({ low }) => low === EXTENDED_PROPERTIES_MODE);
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
    // After a crash, the browser's error page takes the focus, and the pages that follow don't get it back by themselves.
    if (this.focused && this.page.isCrashed()) this.focus();
    else if (focused !== this.focused) {
      this.focused = focused;
      this.emit(focused ? 'focus' : 'blur', undefined);
    }
    void this.refresh();
  }

  private async refresh(): Promise<void> {
    // Ignore the intermediate states during a command.
    if (!this.target || this.isDestroyed() || this.isCommandRunning) return;
    try {
      const { left: x, top: y, width, height, windowState } = await this.readBounds();
      // A minimised window has no position of its own.
      this.update(windowState === 'minimized' ? this.bounds : { x, y, width, height }, windowState);
    } catch {
      // The window is closing; other events report that.
    }
  }

  private async readBounds(): Promise<WindowBounds> {
    const { browser, windowId } = this.target!;
    const { bounds } = await browser.send('Browser.getWindowBounds', { windowId });
    return bounds as WindowBounds;
  }

  private async readZoom(): Promise<void> {
    const metrics = await this.target?.session.send('Page.getLayoutMetrics').catch(() => undefined);
    const zoom = (metrics?.cssVisualViewport as { zoom?: number } | undefined)?.zoom;
    if (zoom) this.page.setZoomFactor(zoom);
  }

  private async readDisplays(session: Session): Promise<void> {
    // Older browsers don't support this command.
    const { screenInfos } = await session.send('Emulation.getScreenInfos').catch(() => ({ screenInfos: undefined }));
    if (screenInfos) this.context.onDisplays((screenInfos as ScreenInfo[]).map(toDisplay));
  }

  private update(bounds: Rectangle, state: State): void {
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
      if (this.target) void this.readDisplays(this.target.session);
      this.emit('move', undefined);
    }
    if (bounds.width !== before.bounds.width || bounds.height !== before.bounds.height) {
      this.growToMinSize();
      this.emit('resize', undefined);
    }
  }

  /** Enlarges the window if it is too small, because the browser has no setting for a minimum size. */
  private growToMinSize(): void {
    clearTimeout(this.growing);
    const { width, height } = this.bounds;
    const { minSize } = this.options;
    if (!minSize || this.state !== 'normal' || (width >= minSize.width && height >= minSize.height)) return;
    const size = { width: Math.max(width, minSize.width), height: Math.max(height, minSize.height) };
    this.growing = setTimeout(() => this.setBounds(size), SETTLED_MS);
  }

  // --- Commands

  show(): void {
    if (this.state === 'minimized') this.restore();
  }

  focus(): void {
    this.page.bringToFront();
  }

  restore(): void {
    if (this.state === 'minimized') this.setState(this.stateBefore);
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
    this.browser.close();
  }

  private setState(state: State): void {
    this.command(async (set) => {
      if (state === this.state) return;
      let now = this.state;
      // Chromium can leave the minimised and full-screen states only via the normal one, and the desktop takes some
      // time for this. The desktop may also restore a maximised window directly.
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
      if (this.isDestroyed()) return;
      const { browser, windowId } = this.target!;
      this.isCommandRunning = true;
      try {
        await run((bounds) => browser.send('Browser.setWindowBounds', { windowId, bounds }));
      } catch (error) {
        this.context.warn('window command failed', { error: String(error) });
      }
      this.isCommandRunning = false;
      await this.refresh();
    });
  }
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
