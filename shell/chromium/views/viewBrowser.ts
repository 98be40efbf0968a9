// The browser of the embedded views: a second Chromium without a window. It starts with the first view, and anew with
// the next page that is asked for after it has died.
import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import { viewArguments } from '../browserArguments';
import { BrowserProcess } from '../browserProcess';
import type { Session } from '../connection';
import { listProcesses } from '../metrics';
import { ViewDevTools } from './viewDevTools';
import { ViewRequests, type ViewRequestsContext } from './viewRequests';

/** One that is not ready by then never will be. */
const START_MS = 30_000;

export interface ViewBrowserOptions {
  program: string;
  profileDir: string;
  /** No display is needed, not for the developer tools either. */
  headless: boolean;
  /** The highest of the displays. */
  scaleFactor: number;
}

export interface OpenViewBrowser {
  browser: Session;
  scaleFactor: number;
  requests: ViewRequests;
  /** A page of its own for a view; gives its id, which is also that of its main frame. */
  createPage(): Promise<string>;
  /** A window with the developer tools of such a page. */
  openDevTools(pageId: string, onEnded: () => void): ViewDevTools;
}

export class ViewBrowser {
  private process?: Promise<BrowserProcess>;
  private opened?: Promise<OpenViewBrowser>;
  private ending = false;
  /** Open developer tools by the profile that each of them uses, since no two browsers can share one. */
  private readonly tools: (ViewDevTools | undefined)[] = [];

  constructor(
    private readonly options: () => ViewBrowserOptions,
    private readonly context: ViewRequestsContext,
    /** It has died, or did not start: every page is gone. */
    private readonly onEnded: () => void,
  ) {}

  open(): Promise<OpenViewBrowser> {
    if (this.ending) return Promise.reject(new Error('The application is ending.'));
    this.opened ??= this.start();
    return this.opened;
  }

  private start(): Promise<OpenViewBrowser> {
    const { scaleFactor, ...options } = this.options();
    const process = BrowserProcess.start({ ...options, args: viewArguments(scaleFactor) });
    const late = delay(START_MS, undefined, { ref: false }).then(() => Promise.reject(new Error('It did not start.')));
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
    // All views share it: their cookies and storage live in memory, and end with it.
    const browserContextId = String((await browser.send('Target.createBrowserContext')).browserContextId);
    const requests = new ViewRequests(browser, this.context);
    const startPage = `about:blank#${randomUUID()}`;
    await Promise.all([
      requests.open(browserContextId, startPage),
      browser.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId }),
    ]);
    // With a window of its own each page gets a process of its own, and can be minimised by itself.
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
