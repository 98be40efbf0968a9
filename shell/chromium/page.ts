// The document in the window: loads it, controls it, and notices when its process ends.
import type { CodePosition, Page, PageEvents, Shortcut, Unsubscribe } from '../contract';
import type { Clip } from '../viewWire';
import { BINDING, OWN_CHANNEL, type WatchedShortcut } from '../wire';
import { isAppPage, toAppUrl, toBrowserUrl } from './addresses';
import type { ChannelRegistry } from './channels';
import type { Session } from './connection';
import { Emitter } from './emitter';
import { copyClip, copyPng } from './pageClipboard';
import { PageInspection } from './pageInspection';
import { PagePort, type PageMessage } from './pagePort';
import { PageStream } from './pageStream';

/** The value of Shift in the modifiers of a key event. */
const WITH_SHIFT = 8;

/** The reasons why a page's process ended, by Chromium's names for them. */
export const GONE_REASONS: Record<string, PageEvents['gone']['reason']> = {
  normal: 'clean-exit',
  abnormal: 'abnormal-exit',
  killed: 'killed',
  crashed: 'crashed',
  oom: 'oom',
  'failed to launch': 'launch-failed',
};

interface Frame {
  parentId?: string;
  url: string;
  urlFragment?: string;
}

export interface PageContext {
  channels: ChannelRegistry;
  bridgeScript: string;
  devServerUrl?: string;
  warn(message: string, properties?: Record<string, unknown>): void;
}

export class ChromiumPage extends Emitter<PageEvents> implements Page {
  /** Handlers for messages from the shell's own script in the page, set by the window, menus, dialogs and others. */
  readonly own = new Map<string, (payload: never) => unknown>();
  /** The next image of each embedded view, by the path under which the page requests it. */
  readonly pictures = new Map<string, () => Promise<Uint8Array>>();
  private session?: Session;
  private attach!: (session: Session) => void;
  private readonly attached = new Promise<Session>((resolve) => (this.attach = resolve));
  private mainFrame = '';
  private browserUrl = '';
  private destroyed = false;
  private crashed = false;
  private isLoading = false;

  private readonly port: PagePort;
  /** The messages for the application page that is currently being loaded. */
  private nextStream?: PageStream;

  private readonly shortcuts = new Map<number, { watched: WatchedShortcut; handler: () => void }>();
  private lastShortcut = 0;
  private readonly inspection = new PageInspection((isHung) =>
    this.emit(isHung ? 'unresponsive' : 'responsive', undefined),
  );
  private zoomFactor = 1;

  constructor(
    private readonly context: PageContext,
    /** The page that the browser shows first. */
    private readonly startPage: string,
    /** The page that is shown after a crash. */
    private readonly blankPage: string,
  ) {
    super();
    this.port = new PagePort(
      this.newStream(),
      (message) => this.receive(message),
      () => this.sendShortcuts(),
    );
  }

  /**
   * Called when the browser has created the page. Requests for documents may be answered only after this has resolved.
   * Otherwise, a document would load without the bridge.
   */
  async connect(session: Session, targetId: string): Promise<void> {
    this.session = session;
    this.mainFrame = targetId;
    session.on('Page.frameNavigated', ({ frame }) => this.onNavigated(frame as Frame));
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === this.mainFrame) this.browserUrl = String(url);
    });
    session.on('Page.loadEventFired', () => {
      this.isLoading = false;
      // Ignore the blank pages that are shown at startup and after a crash.
      if (this.browserUrl && !this.crashed) this.emit('loaded', { url: this.getUrl() });
    });
    // When the user presses Escape, the browser stops loading, and the window would stay blank.
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === this.mainFrame && this.isLoading) this.reload();
    });
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') session.tell('Page.handleJavaScriptDialog', { accept: true });
    });
    const prepared = Promise.all([
      session.send('Page.enable'),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: BINDING }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: this.context.bridgeScript }),
    ]);
    this.port.connect(session, targetId);
    this.inspection.connect(session, targetId);
    this.attach(session);
    await prepared;
  }

  /** Called when the page's process has ended. */
  onCrashed(status: string, exitCode: number): void {
    this.crashed = true;
    this.inspection.end();
    this.port.stream.close();
    // Show a blank page instead of the browser's own error page.
    this.session?.tell('Page.navigate', { url: this.blankPage });
    this.emit('gone', { reason: GONE_REASONS[status] ?? 'crashed', exitCode });
  }

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.inspection.end();
    this.port.stream.close();
    this.nextStream?.close();
  }

  isDestroyed(): boolean {
    return this.destroyed;
  }

  isCrashed(): boolean {
    return this.crashed;
  }

  getUrl(): string {
    return toAppUrl(this.browserUrl);
  }

  async load(url: string): Promise<void> {
    const browserUrl = toBrowserUrl(url);
    const staysHere =
      browserUrl.includes('#') && !this.crashed && browserUrl.split('#')[0] === this.browserUrl.split('#')[0];
    this.nextStream?.close();
    const stream = !staysHere && isAppPage(browserUrl, this.context.devServerUrl) ? this.newStream() : undefined;
    this.nextStream = stream;
    const session = await this.attached;
    let errorText;
    // The user may also press Escape before the browser has received the page.
    do ({ errorText } = await session.send('Page.navigate', { url: browserUrl }));
    while (errorText === 'net::ERR_ABORTED' && stream && this.nextStream === stream);
    if (!errorText) return;
    if (stream && this.nextStream === stream) this.nextStream = undefined;
    throw new Error(`${url} could not be loaded: ${String(errorText)}`);
  }

  reload(): void {
    void this.attached.then((session) => session.tell('Page.reload'));
  }

  send(channel: string, value: unknown, key?: string): void {
    if (this.destroyed) return;
    if (this.nextStream) this.nextStream.push(channel, value, key);
    else if (this.isAppPage()) this.port.stream.push(channel, value, key);
  }

  /** Whether the window shows one of the application's pages. */
  isAppPage(): boolean {
    return !this.crashed && isAppPage(this.browserUrl, this.context.devServerUrl);
  }

  /** Sends a message of one of the shell's own features, which work in every document of the window. */
  sendOwn(name: string, value: unknown): void {
    this.port.stream.push(OWN_CHANNEL + name, value);
  }

  getZoomFactor(): number {
    return this.zoomFactor;
  }

  setZoomFactor(factor: number): void {
    if (factor === this.zoomFactor) return;
    this.zoomFactor = factor;
    this.emit('zoom-changed', { factor });
  }

  async evaluate(script: string): Promise<unknown> {
    const session = await this.attached;
    const answer = await session.send('Runtime.evaluate', {
      expression: script,
      returnByValue: true,
      awaitPromise: true,
    });
    const { result, exceptionDetails } = answer as {
      result: { value?: unknown };
      exceptionDetails?: { text: string; exception?: { description?: string } };
    };
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  interceptKey(shortcut: Shortcut, handler: () => void): Unsubscribe {
    return this.watchShortcut(shortcut, true, handler);
  }

  /**
   * With `first`, the page never receives the key; otherwise, the shortcut works only if the page ignores the key. If
   * the id of an embedded view is given, the shortcut works only while that view has the focus.
   */
  watchShortcut(shortcut: Shortcut, first: boolean, handler: () => void, view?: number): Unsubscribe {
    const id = ++this.lastShortcut;
    this.shortcuts.set(id, { watched: { ...shortcut, first, id, view }, handler });
    this.sendShortcuts();
    return () => {
      if (this.shortcuts.delete(id)) this.sendShortcuts();
    };
  }

  async capture(): Promise<Uint8Array> {
    const session = await this.attached;
    const { data } = await session.send('Page.captureScreenshot', { format: 'png' });
    return Buffer.from(String(data), 'base64');
  }

  crash(): void {
    this.session?.tell('Page.crash');
  }

  getPid(): number | undefined {
    return this.inspection.getPid();
  }

  takeHeapSnapshot(onChunk: (chunk: string) => void): Promise<void> {
    return this.inspection.takeHeapSnapshot(onChunk);
  }

  /** Runs one of the standard editing commands on the element that has the focus. */
  edit(command: string): void {
    this.session?.tell('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
  }

  /** Moves the focus to the next or previous element, like the Tab key. */
  moveFocus(direction: 'forward' | 'backward'): void {
    const modifiers = direction === 'backward' ? WITH_SHIFT : 0;
    this.session?.tell('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Tab', modifiers });
  }

  async copy(clip: Clip): Promise<void> {
    await copyClip(await this.attached, clip);
  }

  /** Returns false if the bytes aren't a PNG image. */
  async copyImage(png: Uint8Array): Promise<boolean> {
    return copyPng(await this.attached, png);
  }

  bringToFront(): void {
    this.session?.tell('Page.bringToFront');
  }

  /** Called when the page has tried to open a window with this address. */
  requestWindow(browserUrl: string): void {
    this.emit('new-window', { url: toAppUrl(browserUrl) });
  }

  takeBody(path: string): Uint8Array | undefined | Promise<Uint8Array | undefined> {
    return this.pictures.get(path)?.() ?? this.port.stream.takeBody(path);
  }

  private newStream(): PageStream {
    return new PageStream((message, properties) => this.context.warn(message, properties));
  }

  private onNavigated({ parentId, url, urlFragment = '' }: Frame): void {
    if (parentId) return;
    if (url === this.startPage || url === this.blankPage) {
      // If the user presses F5 too early, this page can come back after the application's.
      if (this.isAppPage()) this.follow(this.getUrl());
      return;
    }
    this.browserUrl = url + urlFragment;
    this.isLoading = true;
    if (this.crashed) this.inspection.begin();
    this.crashed = false;
    this.port.begin((isAppPage(url, this.context.devServerUrl) && this.nextStream) || this.newStream());
    this.nextStream = undefined;
    // The mouse's back button must not leave the application.
    this.session?.tell('Page.resetNavigationHistory');
    this.emit('navigated', { url: this.getUrl() });
  }

  // --- Messages

  private receive({ channel, payload, isRequest, origin }: PageMessage): unknown {
    if (channel.startsWith(OWN_CHANNEL)) return this.onOwnMessage(channel.slice(OWN_CHANNEL.length), payload);
    // Report no address for a document without its own origin (`data:`, sandboxed), because it could claim any address.
    const hasOrigin = URL.canParse(this.browserUrl) && new URL(this.browserUrl).origin === origin;
    const sender = { frameUrl: hasOrigin ? this.getUrl() : null, page: this };
    return this.context.channels.receive(channel, sender, payload, isRequest);
  }

  private onOwnMessage(name: string, payload: unknown): unknown {
    switch (name) {
      case 'shortcut':
        return this.shortcuts.get(payload as number)?.handler();
      case 'path':
        return this.port.pathOf(payload as number);
      case 'open':
        return this.requestWindow(String(payload));
      case 'navigate':
        return this.follow(toAppUrl(String(payload)));
      case 'long-script': {
        const position = payload as CodePosition;
        return this.emit('long-script', { ...position, url: toAppUrl(position.url) });
      }
      case 'context-menu': {
        const { linkUrl, pageUrl, ...request } = payload as PageEvents['context-menu'];
        return this.emit('context-menu', { ...request, linkUrl: toAppUrl(linkUrl), pageUrl: toAppUrl(pageUrl) });
      }
      default:
        return (this.own.get(name) as ((payload: unknown) => unknown) | undefined)?.(payload);
    }
  }

  /** Called when the page wants to open this address. */
  private follow(url: string): void {
    const canShow = /^https?:/.test(toBrowserUrl(url));
    if (!this.allows('will-navigate', { url }) || !canShow) return;
    this.load(url).catch((error: unknown) => this.context.warn('navigation failed', { error: String(error) }));
  }

  private sendShortcuts(): void {
    this.sendOwn(
      'shortcuts',
      [...this.shortcuts.values()].map(({ watched }) => watched),
    );
  }
}
