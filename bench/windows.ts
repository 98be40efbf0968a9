// Starts the built application with its real window, or the browser alone as a baseline.
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';
import { windowArguments } from '@/shell/chromium/browserArguments';
import { BrowserProcess } from '@/shell/chromium/browserProcess';
import { findBrowser } from '@/shell/chromium/findBrowser.mjs';
import { debugAddress } from '@/shell/chromium/testing/debugAddress';
import { startProcess } from '@/test/e2e/application';
import { inTemporaryFolder, wallClock } from './measurement';

export interface Opened {
  page: Page;
  /** The application's main process or, without the application, the browser. */
  pid: number;
  /** The time from the start of the first process to the first content on the screen. */
  paintedAfter: number;
  dataDir: string;
  home: string;
}

const running = new Set<() => Promise<unknown>>();

/** Called when a run is interrupted. */
export const endWindows = (): Promise<unknown> => Promise.all([...running].map((end) => end()));

async function whileRunning<T>(end: () => Promise<unknown>, work: () => Promise<T>): Promise<T> {
  running.add(end);
  try {
    return await work();
  } finally {
    running.delete(end);
    await end();
  }
}

const SCREEN = { width: 1280, height: 800 };
/** The page contains text, because an empty page never counts as painted. */
const BLANK_PAGE = 'data:text/html,<title>Blank</title>.';

const FIRST_CONTENT = `new Promise((resolve) => {
  new PerformanceObserver((list) => {
    for (const { name, startTime } of list.getEntries()) {
      if (name === 'first-contentful-paint') resolve(performance.timeOrigin + startTime);
    }
  }).observe({ type: 'paint', buffered: true });
})`;

/** Connects when the page exists. Checks so rarely that the startup isn't delayed. */
async function attach(
  findAddress: () => string | undefined,
  isPage: (url: string) => boolean,
): Promise<{ browser: Browser; page: Page }> {
  let address = '';
  for (const until = Date.now() + 30_000; ;) {
    await delay(50);
    try {
      address = findAddress() ?? '';
      const targets = (await (await fetch(`http://${new URL(address).host}/json/list`)).json()) as {
        type: string;
        url: string;
      }[];
      if (targets.some(({ type, url }) => type === 'page' && isPage(url))) break;
    } catch (error) {
      if (Date.now() > until) throw new Error('No window appeared.', { cause: error });
    }
  }
  const browser = await chromium.connectOverCDP(address);
  const page = browser.contexts()[0]?.pages()[0];
  if (!page) throw new Error('The window has no page.');
  return { browser, page };
}

/** Runs the application during the work. If the folder was used before, this isn't the application's first start. */
export async function withApplication<T>(
  dir: string,
  work: (opened: Opened) => Promise<T>,
  env: Record<string, string> = {},
): Promise<T> {
  const startedAt = wallClock();
  const { child, ended, output, dataDir, home, windowAddress } = startProcess({ dir, env });
  const end = () => (child.kill('SIGTERM'), ended);
  return whileRunning(end, async () => {
    const { browser, page } = await Promise.race([
      attach(windowAddress, (url) => url.startsWith('https:')),
      ended.then(() => Promise.reject(new Error(`The application exited unexpectedly.\n${output()}`))),
    ]);
    const paintedAfter = (await page.evaluate<number>(FIRST_CONTENT)) - startedAt;
    try {
      return await work({ page, pid: child.pid ?? 0, paintedAfter, dataDir, home });
    } finally {
      await browser.close().catch(() => {});
    }
  });
}

/** Starts the same browser with the same options and an almost empty page. */
export async function withBlankPage<T>(
  dir: string,
  work: (opened: Pick<Opened, 'page' | 'pid' | 'paintedAfter'>) => Promise<T>,
): Promise<T> {
  const startedAt = wallClock();
  const profileDir = path.join(dir, 'blank');
  const process = await BrowserProcess.start({
    program: findBrowser() ?? '',
    profileDir,
    args: windowArguments({
      headless: true,
      debugPort: '0',
      hasDevServer: false,
      startPage: BLANK_PAGE,
      size: SCREEN,
    }),
  });
  return whileRunning(
    () => process.end(),
    async () => {
      const { browser, page } = await attach(
        () => debugAddress(profileDir),
        (url) => url.startsWith('data:'),
      );
      const paintedAfter = (await page.evaluate<number>(FIRST_CONTENT)) - startedAt;
      try {
        return await work({ page, pid: process.pid ?? 0, paintedAfter });
      } finally {
        await browser.close().catch(() => {});
      }
    },
  );
}

/** For measurements that need a newly started application without any stored data. */
export const withNewApplication = <T>(work: (opened: Opened) => Promise<T>, env?: Record<string, string>): Promise<T> =>
  inTemporaryFolder((dir) => withApplication(dir, work, env));

/** Returns the megabytes that a process has in memory. */
export function residentMemory(pid: number): number {
  return Number(execFileSync('ps', ['-o', 'rss=', '-p', String(pid)], { encoding: 'utf8' })) / 1024;
}

/**
 * Returns the megabytes of the process that draws the page. It is the largest of its type: the browser's spare
 * processes are small.
 */
export async function pageMemory(page: Page): Promise<number> {
  const session = await page.context().browser()?.newBrowserCDPSession();
  const answer = await session?.send('SystemInfo.getProcessInfo');
  await session?.detach();
  const renderers = answer?.processInfo.filter(({ type }) => type === 'renderer') ?? [];
  return Math.max(...renderers.map(({ id }) => residentMemory(id)));
}

/** Starts a Node.js process that does nothing. */
export async function withBareNode<T>(work: (pid: number) => T): Promise<Awaited<T>> {
  const child = spawn(process.execPath, ['-e', 'console.log(); setInterval(() => {}, 1000)'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  try {
    await once(child.stdout, 'data');
    return await work(child.pid ?? 0);
  } finally {
    child.kill();
  }
}

export const bareNodeMemory = (): Promise<number> => withBareNode(residentMemory);
