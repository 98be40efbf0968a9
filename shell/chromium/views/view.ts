// One embedded view: a page of its own in the views' browser, its place in the window, and what is known of it.
import type { Rectangle, Shortcut, Unsubscribe, View, ViewEvents } from '../../contract';
import type { Session } from '../connection';
import { Emitter } from '../emitter';
import type { SchemeRegistry } from '../requests';
import type { ChromiumWindow } from '../window';
import { InsidePort } from './insidePort';
import { ViewFrames } from './viewFrames';
import { ViewScreen } from './viewScreen';
import type { ViewBrowser } from './viewBrowser';

export interface ViewContext {
  schemes: SchemeRegistry;
  /** Runs in every document of a view, in a world that the document cannot see. */
  insideScript(): string;
  warn(message: string, properties?: Record<string, unknown>): void;
}

const NOWHERE: Rectangle = { x: 0, y: 0, width: 0, height: 0 };

export class ChromiumView extends Emitter<ViewEvents> implements View {
  onDestroyed?: () => void;
  /** The page in the views' browser; none before the first command, and after its browser ended. */
  private page?: Promise<Session>;
  /** Commands follow each other, also those that came before the page was there. */
  private commands: Promise<unknown> = Promise.resolve();
  private readonly screen: ViewScreen;
  private bounds = NOWHERE;
  private shown = false;
  private destroyed = false;
  private url = '';
  private title = '';

  constructor(
    id: number,
    window: ChromiumWindow,
    private readonly browser: ViewBrowser,
    private readonly context: ViewContext,
  ) {
    super();
    this.screen = new ViewScreen(id, window.page);
    // Begins now, so that the first page comes sooner.
    this.command(() => {});
  }

  isDestroyed(): boolean {
    return this.destroyed;
  }

  getUrl(): string {
    return this.url;
  }

  getTitle(): string {
    return this.title;
  }

  canGoBack(): boolean {
    return false;
  }

  canGoForward(): boolean {
    return false;
  }

  load(url: string): void {
    this.command((page) => page.send('Page.navigate', { url }));
  }

  goBack(): void {}

  goForward(): void {}

  reload(): void {
    this.command((page) => page.send('Page.reload'));
  }

  stop(): void {
    this.command((page) => page.send('Page.stopLoading'));
  }

  setBounds(bounds: Rectangle): void {
    this.bounds = bounds;
    this.screen.place(this.shown ? bounds : undefined);
  }

  getBounds(): Rectangle {
    return { ...this.bounds };
  }

  show(): void {
    this.shown = true;
    this.screen.place(this.bounds);
  }

  hide(): void {
    this.shown = false;
    this.screen.place(undefined);
  }

  isShown(): boolean {
    return this.shown;
  }

  interceptKey(_shortcut: Shortcut, _handler: () => void): Unsubscribe {
    return () => {};
  }

  openDevTools(): void {}

  async capture(): Promise<Uint8Array> {
    if (!this.page) throw new Error('The view has no page.');
    const { data } = await (await this.page).send('Page.captureScreenshot', { format: 'png' });
    return Buffer.from(String(data), 'base64');
  }

  getPid(): number | undefined {
    return undefined;
  }

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.screen.place(undefined);
    void this.page?.then((page) => page.tell('Page.close')).catch(() => {});
    this.onDestroyed?.();
  }

  onBrowserEnded(): void {
    this.page = undefined;
    this.screen.disconnect();
    this.emit('gone', { reason: 'crashed', exitCode: 1 });
  }

  private command(run: (page: Session) => unknown): void {
    this.commands = this.commands.then(async () => {
      if (this.destroyed) return;
      try {
        this.page ??= this.open();
        await run(await this.page);
      } catch (error) {
        this.context.warn('view command failed', { error: String(error) });
      }
    });
  }

  private async open(): Promise<Session> {
    const { browser, browserContextId, scaleFactor } = await this.browser.open();
    // With a window of its own each page gets a process of its own, and can be minimised by itself.
    const { targetId } = await browser.send('Target.createTarget', {
      url: 'about:blank',
      browserContextId,
      newWindow: true,
    });
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
    const session = browser.sibling(String(sessionId));
    this.listen(session, String(targetId));
    const inside = new InsidePort(this.context.insideScript());
    inside.on('title', (title) => {
      this.title = String(title);
      this.emit('title-changed', { title: this.title });
    });
    await new ViewFrames((frame) => inside.open(frame)).open(session);
    await this.screen.connect(session, scaleFactor);
    return session;
  }

  private listen(session: Session, mainFrame: string): void {
    session.on('Page.frameNavigated', ({ frame }) => {
      const { parentId, url } = frame as { parentId?: string; url: string };
      if (parentId !== undefined) return;
      this.url = url;
      this.title = '';
      this.emit('navigated', { url });
    });
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId === mainFrame) this.emit('loading', { isLoading: true });
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === mainFrame) this.emit('loading', { isLoading: false });
    });
  }
}
