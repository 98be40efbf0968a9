// The browser that runs the window: its process, the application's page, and the handling of other pages that open in
// it.
import { setTimeout as delay } from 'node:timers/promises';
import type { WindowOptions } from '../contract';
import { appOrigins, isAppPage } from './addresses';
import { blankPage, startPage, windowArguments, type WindowArguments } from './browserArguments';
import { BrowserProcess } from './browserProcess';
import type { Params, Session } from './connection';
import { listProcesses } from './metrics';
import { ChromiumPage, type PageContext } from './page';
import { RequestServer, type SchemeRegistry } from './requests';

/** A browser that has not opened its window after this time never will, even on a busy machine. */
const START_TIMEOUT_MS = 60_000;

export interface WindowBrowserContext extends PageContext {
  schemes: SchemeRegistry;
  /** Whether the page may connect to servers on this machine, if its policy allows them. */
  reachesLoopback: boolean;
  /** The installed browsers, in the order in which to try them. */
  programs: Iterable<string>;
  profileDir(program: string): string;
  browser: Pick<WindowArguments, 'headless' | 'debugPort'>;
  /** Shown in the title bar until the first page has loaded. */
  title: string;
  /** Called if no browser could open the window, with the reason of each. */
  onFailedStart(reasons: string[]): void;
}

export class WindowBrowser {
  readonly page: ChromiumPage;
  /** Resolves when the browser's window is open and accepts commands. */
  readonly opened: Promise<void>;
  /** The browser that draws the window, or that is being tried. */
  program = '';
  private process?: Promise<BrowserProcess>;
  private browser?: Session;
  private session?: Session;
  private targetId = '';
  private ending = false;

  constructor(
    private readonly options: WindowOptions,
    private readonly context: WindowBrowserContext,
    private readonly onOpened: (browser: Session, session: Session, targetId: string) => Promise<void>,
    private readonly onClosed: () => void,
  ) {
    const { x, y, width, height, backgroundColor } = options;
    const firstPage = startPage(context.title);
    this.page = new ChromiumPage(context, firstPage, blankPage(context.title, backgroundColor));
    const args = windowArguments({
      ...context.browser,
      hasDevServer: context.devServerUrl !== undefined,
      startPage: firstPage,
      size: { width, height },
      ...(x !== undefined && y !== undefined && { position: { x, y } }),
    });
    this.opened = new Promise((resolve) => void this.start(args, resolve));
  }

  /** Tries one browser after the other until one opens the window. */
  private async start(args: string[], onOpened: () => void): Promise<void> {
    const reasons: string[] = [];
    for (const program of this.context.programs) {
      const reason = await this.open(program, args).catch(String);
      if (!reason) return onOpened();
      if (this.ending) return this.onGone();
      this.context.warn('a browser could not open the window', { program, reason });
      reasons.push(`${program}: ${reason}`);
      // The page can't be connected to another browser.
      if (this.session) break;
    }
    this.context.onFailedStart(reasons);
  }

  /** Resolves when the browser has opened the window, or with the reason why it can't. */
  private async open(program: string, args: string[]): Promise<string | undefined> {
    this.program = program;
    this.targetId = '';
    this.process = BrowserProcess.start({ program, profileDir: this.context.profileDir(program), args });
    const process = await this.process;
    const reason = await Promise.race([
      process.ended.then((complaint) => complaint || 'it exited immediately'),
      this.connect(process).then(() => undefined, String),
      delay(START_TIMEOUT_MS, 'it did not respond', { ref: false }),
    ]);
    if (reason) await process.kill();
    else void process.ended.then((complaint) => this.onEnded(complaint));
    return reason;
  }

  private onEnded(complaint: string): void {
    if (!this.ending) this.context.warn("the window's browser ended", { complaint });
    this.onGone();
  }

  private connect({ connection }: BrowserProcess): Promise<void> {
    const { browser } = connection;
    this.browser = browser;
    return new Promise((resolve, reject) => {
      const onTarget = ({ targetInfo }: Params) => {
        const { targetId, type, url, openerId } = targetInfo as TargetInfo;
        if (type !== 'page' || targetId === this.targetId) return;
        if (!this.targetId) {
          // Some browsers open pages of their own at startup.
          if (!url.startsWith('data:')) return;
          this.targetId = targetId;
          this.attach(browser).then(resolve, reject);
        } else if (openerId === this.targetId) {
          // The page has opened a window, although the shell's script in it should have prevented this.
          browser.tell('Target.closeTarget', { targetId });
          this.page.requestWindow(url);
        } else if (isStrayWindow(url)) {
          browser.tell('Target.closeTarget', { targetId });
          this.page.bringToFront();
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
        if (targetId === this.targetId) this.onGone();
      });
      browser.tell('Target.setDiscoverTargets', { discover: true });
    });
  }

  private async attach(browser: Session): Promise<void> {
    const session = await browser.attach(this.targetId);
    this.session = session;
    // Don't use a style for the background: if the start page hasn't loaded yet, the style would be lost when it does.
    const [r, g, b] = this.options.backgroundColor.match(/\w\w/g)!.map((part) => Number.parseInt(part, 16));
    session.tell('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } });
    session.tell('Runtime.evaluate', { expression: `document.title = ${JSON.stringify(this.context.title)}` });
    const connected = this.page.connect(session, this.targetId);
    const { schemes, devServerUrl, warn } = this.context;
    const takeBody = (path: string) => this.page.takeBody(path);
    const requests = new RequestServer(schemes, devServerUrl, connected, takeBody, warn);
    requests.serve(session);
    this.watchInnerDocuments(session, requests);
    const permissions = ['clipboardReadWrite', 'clipboardSanitizedWrite', 'notifications'];
    // Grant all permissions in one call, because the browser denies every permission that is not in the list.
    if (this.context.reachesLoopback) permissions.push('loopbackNetwork');
    for (const origin of appOrigins(devServerUrl)) browser.tell('Browser.grantPermissions', { origin, permissions });
    await Promise.all([connected, this.onOpened(browser, session, this.targetId)]);
  }

  /**
   * Prepares workers, and documents of other origins in the page. The browser treats them as separate targets. They
   * have to wait until their requests can be answered.
   */
  private watchInnerDocuments(session: Session, requests: RequestServer): void {
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const inner = session.sibling(String(sessionId));
      requests.serve(inner);
      if ((targetInfo as TargetInfo).type === 'iframe') {
        inner.tell('Page.enable');
        const source = this.context.bridgeScript;
        inner.tell('Page.addScriptToEvaluateOnNewDocument', { source, runImmediately: true });
      }
      this.watchInnerDocuments(inner, requests);
      inner.tell('Runtime.runIfWaitingForDebugger');
    });
    session.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
  }

  private onGone(): void {
    if (this.page.isDestroyed()) return;
    this.page.destroy();
    // On macOS, a browser continues to run without windows.
    void this.end();
    this.onClosed();
  }

  /** Closes the window like the user does. */
  close(): void {
    if (this.targetId) this.browser?.tell('Target.closeTarget', { targetId: this.targetId });
    else void this.end();
  }

  /** Closes the window and ends its processes, by force if they don't respond. */
  async end(): Promise<void> {
    this.ending = true;
    const process = await this.process?.catch(() => undefined);
    await process?.end();
  }

  listProcesses() {
    return listProcesses(this.browser);
  }
}

/**
 * Whether the browser has opened this page by itself, in a separate window. It does so if the user clicks on a
 * notification whose page has crashed, chooses "Settings" on a notification (some desktops offer this), or drops a file
 * before a new page can refuse it.
 */
const isStrayWindow = (url: string): boolean => isAppPage(url, undefined) || /^(\w+:\/\/settings\/|file:)/.test(url);

interface TargetInfo {
  targetId: string;
  type: string;
  url: string;
  openerId?: string;
}
