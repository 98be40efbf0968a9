// The browser of the embedded views: a second Chromium without a window. It starts with the first view, and anew with
// the next page that is asked for after it has died.
import { viewArguments } from '../browserArguments';
import { BrowserProcess } from '../browserProcess';
import type { Session } from '../connection';

export interface ViewBrowserOptions {
  program: string;
  profileDir: string;
  /** The highest of the displays. */
  scaleFactor: number;
}

export interface OpenViewBrowser {
  browser: Session;
  /** All views share it: their cookies and storage live in memory, and end with it. */
  browserContextId: string;
  scaleFactor: number;
}

export class ViewBrowser {
  private process?: Promise<BrowserProcess>;
  private opened?: Promise<OpenViewBrowser>;
  private ending = false;

  constructor(
    private readonly options: () => ViewBrowserOptions,
    private readonly onEnded: (complaint: string) => void,
  ) {}

  open(): Promise<OpenViewBrowser> {
    if (this.ending) return Promise.reject(new Error('The application is ending.'));
    this.opened ??= this.start();
    return this.opened;
  }

  private async start(): Promise<OpenViewBrowser> {
    const { scaleFactor, ...options } = this.options();
    this.process = BrowserProcess.start({ ...options, args: viewArguments(scaleFactor) });
    const process = await this.process;
    void process.ended.then((complaint) => {
      this.process = undefined;
      this.opened = undefined;
      if (!this.ending) this.onEnded(complaint);
    });
    const { browser } = process.connection;
    const { browserContextId } = await browser.send('Target.createBrowserContext');
    return { browser, browserContextId: String(browserContextId), scaleFactor };
  }

  async end(): Promise<void> {
    this.ending = true;
    await (await this.process)?.end();
  }
}
