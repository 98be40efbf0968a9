// The browser of the embedded views: a second Chromium without a window. It starts with the first view. If it dies, it
// starts again when the next page is requested.
import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import { viewArguments } from '../browserArguments';
import { BrowserProcess } from '../browserProcess';
import type { Session } from '../connection';
import { listProcesses } from '../metrics';
import { ViewDevTools } from './viewDevTools';
import { ViewRequests, type ViewRequestsContext } from './viewRequests';

/** If the browser isn't ready after this time, starting it has failed. */
const START_TIMEOUT_MS = 30_000;

export interface ViewBrowserOptions {
  program: string;
  profileDir: string;
  /** Run without a display, including the developer tools. */
  headless: boolean;
  /** The highest scale factor of all displays. */
  scaleFactor: number;
}

export interface OpenViewBrowser {
  browser: Session;
  scaleFactor: number;
  requests: ViewRequests;
  /** Creates a separate page for a view and returns its id, which is also the id of its main frame. */
  createPage(): Promise<string>;
  /** Opens a window with the developer tools of a page. */
  openDevTools(pageId: string, onEnded: () => void): ViewDevTools;
}

export class ViewBrowser {
  private process?: Promise<BrowserProcess>;
  private opened?: Promise<OpenViewBrowser>;
  private ending = false;
  /**
   * The open developer tools. The index determines the browser profile that they use, because two browsers can't share
   * one.
   */
  private readonly tools: (ViewDevTools | undefined)[] = [];

  constructor(
    private readonly options: () => ViewBrowserOptions,
    private readonly context: ViewRequestsContext,
    /** Called if the browser has died or could not start, so that all pages are gone. */
    private readonly onEnded: () => void,
  ) {}

  open(): Promise<OpenViewBrowser> {
    if (this.ending) return Promise.reject(new Error('The application is closing.'));
    this.opened ??= this.start();
    return this.opened;
  }

  private start(): Promise<OpenViewBrowser> {
    const { scaleFactor, ...options } = this.options();
    const process = BrowserProcess.start({ ...options, args: viewArguments(scaleFactor) });
    const late = delay(START_TIMEOUT_MS, undefined, { ref: false }).then(() =>
      Promise.reject(new Error('It did not start.')),
    );
    const opened = Promise.race([this.prepare(process, scaleFactor), late]);
    const lose = () => {
      if (this.opened !== opened) return;
      this.opened = undefined;
      if (!this.ending) this.onEnded();
    };
    this.process = process;
    opened.catch(() => {
      lose();
      process.then((started) => started.end()).catch(() => {});
    });
    const ended = process.then((started) => started.ended, String);
    void ended.then((complaint) => {
      lose();
      if (!this.ending) this.context.warn('the browser of the embedded views ended', { complaint });
    });
    return opened;
  }

  private async prepare(process: Promise<BrowserProcess>, scaleFactor: number): Promise<OpenViewBrowser> {
    const { browser } = (await process).connection;
    // All views share this context. Its cookies and storage exist only in memory, and end with it.
    const browserContextId = String((await browser.send('Target.createBrowserContext')).browserContextId);
    const requests = new ViewRequests(browser, this.context);
    const startPage = `about:blank#${randomUUID()}`;
    await Promise.all([
      requests.open(browserContextId, startPage),
      browser.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId }),
    ]);
    // Create each page in its own window, so that it has its own process and can be minimised separately.
    const page = { url: startPage, browserContextId, newWindow: true };
    const createPage = async () => String((await browser.send('Target.createTarget', page)).targetId);
    const openDevTools = (pageId: string, onEnded: () => void) => this.openDevTools(browser, pageId, onEnded);
    return { browser, scaleFactor, requests, createPage, openDevTools };
  }

  private openDevTools(browser: Session, pageId: string, onEnded: () => void): ViewDevTools {
    const { program, profileDir, headless } = this.options();
    const free = this.tools.indexOf(undefined);
    const at = free < 0 ? this.tools.length : free;
    const options = { program, headless, profileDir: `${profileDir}-tools-${at + 1}` };
    const tools = new ViewDevTools(options, browser, pageId, () => {
      this.tools[at] = undefined;
      onEnded();
    });
    this.tools[at] = tools;
    return tools;
  }

  async listProcesses() {
    const processes = await listProcesses((await this.opened?.catch(() => undefined))?.browser);
    return processes.map(({ type, id }) => ({ type: type === 'browser' ? 'embedded views' : type, id }));
  }

  async end(): Promise<void> {
    this.ending = true;
    const process = await this.process?.catch(() => undefined);
    await Promise.all([process?.end(), ...this.tools.map((tools) => tools?.end())]);
  }
}
