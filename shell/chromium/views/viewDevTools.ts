// Shows the developer tools of a view in a separate window. The tools are a page that is included in Chromium, and
// expect to reach the inspected page through a WebSocket. To avoid opening a port for it, a replacement of `WebSocket`
// passes the messages through the debugging pipes of both browsers.
import { startPage, windowArguments } from '../browserArguments';
import { BrowserProcess, type BrowserOptions } from '../browserProcess';
import type { Session } from '../connection';

const TOOLS_PAGE = 'devtools://devtools/bundled/devtools_app.html?ws=view';
const START_PAGE = startPage('Developer tools');
const SIZE = { width: 1000, height: 700 };

const BINDING = 'vexelToolsPort';
const INBOX = 'vexelToolsInbox';

const SOCKET = `globalThis.WebSocket = class {
  readyState = 1;
  constructor() {
    globalThis.${INBOX} = (data) => this.onmessage?.({ data });
    setTimeout(() => this.onopen?.({}));
  }
  send(message) {
    globalThis.${BINDING}(message);
  }
  close() {}
}`;

export type DevToolsOptions = Pick<BrowserOptions, 'program' | 'profileDir'> & { headless: boolean };

export class ViewDevTools {
  private readonly process: Promise<BrowserProcess>;
  private readonly page: Promise<Session>;
  private port?: Session;

  constructor(
    options: DevToolsOptions,
    /** The views' browser, and the id of the inspected page. */
    private readonly browser: Session,
    private readonly targetId: string,
    onEnded: () => void,
  ) {
    const { headless } = options;
    const args = windowArguments({ headless, hasDevServer: false, startPage: START_PAGE, size: SIZE });
    this.process = BrowserProcess.start({ ...options, args });
    this.page = this.process.then((process) => this.connect(process.connection.browser));
    this.page.catch(() => this.end());
    const ended = this.process.then((process) => process.ended).catch(() => {});
    void ended.then(() => {
      if (this.port) this.browser.tell('Target.detachFromTarget', { sessionId: this.port.id });
      onEnded();
    });
  }

  focus(): void {
    this.page.then((page) => page.tell('Page.bringToFront')).catch(() => {});
  }

  async end(): Promise<void> {
    await (await this.process.catch(() => undefined))?.end();
  }

  private async connect(toolsBrowser: Session): Promise<Session> {
    const targetId = await findWindow(toolsBrowser);
    toolsBrowser.on('Target.targetDestroyed', (gone) => {
      // On macOS, a browser continues to run without windows.
      if (gone.targetId === targetId) void this.end();
    });
    const page = await toolsBrowser.attach(targetId);
    await Promise.all([
      this.relay(page),
      waitForStartPage(page),
      page.send('Runtime.enable'),
      page.send('Runtime.addBinding', { name: BINDING }),
      page.send('Page.addScriptToEvaluateOnNewDocument', { source: SOCKET }),
    ]);
    await page.send('Page.navigate', { url: TOOLS_PAGE });
    return page;
  }

  private async relay(page: Session): Promise<void> {
    // Use a separate session, so that these messages don't mix with those of the shell.
    const line = await this.browser.send('Target.attachToBrowserTarget');
    const port = this.browser.sibling(String(line.sessionId));
    this.port = port;
    const { sessionId } = await port.send('Target.attachToTarget', { targetId: this.targetId, flatten: false });
    page.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === BINDING) port.tell('Target.sendMessageToTarget', { sessionId, message: payload });
    });
    port.on('Target.receivedMessageFromTarget', ({ message }) =>
      page.tell('Runtime.evaluate', { expression: `${INBOX}(${JSON.stringify(message)})` }),
    );
  }
}

/** Waits until the start page has been drawn, because the browser crashes if another page is loaded earlier. */
async function waitForStartPage(page: Session): Promise<void> {
  const navigated = new Promise((resolve) => page.on('Page.frameNavigated', resolve));
  await page.send('Page.enable');
  const { frameTree } = await page.send('Page.getFrameTree');
  if ((frameTree as { frame: { url: string } }).frame.url !== START_PAGE) await navigated;
  const drawn = 'new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))';
  await page.send('Runtime.evaluate', { expression: drawn, awaitPromise: true });
}

function findWindow(browser: Session): Promise<string> {
  return new Promise((resolve) => {
    const onTarget = ({ targetInfo }: Record<string, unknown>) => {
      const { targetId, type, url } = targetInfo as { targetId: string; type: string; url: string };
      if (type === 'page' && url === START_PAGE) resolve(targetId);
    };
    browser.on('Target.targetCreated', onTarget);
    browser.on('Target.targetInfoChanged', onTarget);
    browser.tell('Target.setDiscoverTargets', { discover: true });
  });
}
