// The built application in its real window, and the bare browser that it is compared with.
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
  /** The application's main process; of a bare browser, the browser. */
  pid: number;
  /** From the start of the first process to the first content on the screen. */
  paintedAfter: number;
  dataDir: string;
  home: string;
}

const running = new Set<() => Promise<unknown>>();

/** For a run that is cut short. */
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
/** Text on it, since an empty page never counts as painted. */
const BLANK_PAGE = 'data:text/html,<title>Blank</title>.';

const FIRST_CONTENT = `new Promise((resolve) => {
  new PerformanceObserver((list) => {
    for (const { name, startTime } of list.getEntries()) {
      if (name === 'first-contentful-paint') resolve(performance.timeOrigin + startTime);
    }
  }).observe({ type: 'paint', buffered: true });
})`;

/** Attaches once the page is there, and asks so seldom that the start is not held up. */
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
      if (Date.now() > until) throw new Error('No window came.', { cause: error });
    }
  }
  const browser = await chromium.connectOverCDP(address);
  const page = browser.contexts()[0]?.pages()[0];
  if (!page) throw new Error('The window has no page.');
  return { browser, page };
}

/** Opens the application, lets it be used, and ends it. A folder that was used before makes it a later start. */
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
      ended.then(() => Promise.reject(new Error(`The application ended by itself.\n${output()}`))),
    ]);
    const paintedAfter = (await page.evaluate<number>(FIRST_CONTENT)) - startedAt;
    try {
      return await work({ page, pid: child.pid ?? 0, paintedAfter, dataDir, home });
    } finally {
      await browser.close().catch(() => {});
    }
  });
}

/** The same browser with the same switches, showing next to nothing. */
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

/** For measurements that need one application and nothing of an earlier one. */
export const withNewApplication = <T>(work: (opened: Opened) => Promise<T>, env?: Record<string, string>): Promise<T> =>
  inTemporaryFolder((dir) => withApplication(dir, work, env));

/** Megabytes that a process has in memory. */
export function residentMemory(pid: number): number {
  return Number(execFileSync('ps', ['-o', 'rss=', '-p', String(pid)], { encoding: 'utf8' })) / 1024;
}

/** The same of the process that draws the page; spare ones are small. */
export async function pageMemory(page: Page): Promise<number> {
  const session = await page.context().browser()?.newBrowserCDPSession();
  const answer = await session?.send('SystemInfo.getProcessInfo');
  await session?.detach();
  const renderers = answer?.processInfo.filter(({ type }) => type === 'renderer') ?? [];
  return Math.max(...renderers.map(({ id }) => residentMemory(id)));
}

/** A Node.js that has nothing to do. */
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
