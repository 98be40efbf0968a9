// Starts the built application as a separate process, usually without a display, and connects to its real window.
import { spawn, type ChildProcess } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright-core';
import { findBrowser } from '@/shell/chromium/findBrowser.mjs';
import { debugAddress } from '@/shell/chromium/testing/debugAddress';
import { withDeadFolder } from './deadFolder';

const root = fileURLToPath(new URL('../..', import.meta.url));
export const SCRIPTED_AGENT = path.join(root, 'dist/doubles/harness.js');

/**
 * Prefix for a command that must run as an ordinary user, so that the browser starts with its sandbox. The command can
 * still use files that belong to root.
 */
export const AS_ORDINARY_USER = process.getuid?.() === 0 ? ['unshare', '--map-user=daemon', '--map-group=daemon'] : [];

/**
 * Prefix for a command that can't watch any files, as if other programs had used up what Linux allows a user. It fails
 * on systems that don't let a test change this limit.
 */
export const WITHOUT_WATCHES = [
  ...['unshare', '--map-root-user', 'sh', '-c'],
  'echo 0 > /proc/sys/user/max_inotify_instances && exec "$0" "$@"',
];

export interface LaunchOptions {
  /** Contains the home and the data folder. A second launch with this folder finds what the first one left. */
  dir: string;
  env?: Record<string, string | undefined>;
  args?: string[];
  /** Uses a home folder in which neither the onboarding nor the notice about auto-memory was shown. */
  firstRun?: boolean;
  /** The maximum number of open files. */
  maxOpenFiles?: number;
  /** Starts it with the prefix above. */
  withoutWatches?: boolean;
  /** Starts it from a folder that no longer exists. */
  inDeletedFolder?: boolean;
  /** A folder that exists but never responds. */
  deadFolder?: string;
  /** The X display on which an ordinary user opens the window. */
  display?: string;
  /** The launcher of an installed application, which replaces the build in dist/. */
  program?: string;
}

export interface Application {
  page: Page;
  process: ChildProcess;
  /** The application's data folder. */
  dataDir: string;
  home: string;
  /** The addresses that the application opened in the system's browser. */
  opened(): string[];
  /** Everything that the application printed. */
  output(): string;
  /** Resolves when the process has exited. */
  ended: Promise<{ code: number | null; signal: NodeJS.Signals | null }>;
  /** Sends SIGTERM and waits until the process has exited. */
  quit(): Promise<{ code: number | null; signal: NodeJS.Signals | null }>;
  /** Connects again, after the page's process has crashed or to get rid of a test's changes to the page. */
  attach(): Promise<Page>;
}

/** Keeps a file that the test or an earlier launch has created. */
function provide(file: string, content: string): void {
  if (existsSync(file)) return;
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, content, { mode: 0o700 });
}

/**
 * A packaged build ignores the variables for tests. This script therefore replaces the browser, and adds the options
 * that open the debugging port and make a display unnecessary.
 */
function packagedEnv(dir: string) {
  const browser = path.join(dir, 'window-browser');
  const window = '--headless=new --disable-gpu --remote-debugging-port="$VEXEL_DEBUG_PORT"';
  provide(
    browser,
    `#!/bin/sh\ncase "$*" in *--headless*) ;; *) set -- ${window} "$@" ;; esac\nexec "${findBrowser()}" "$@"\n`,
  );
  return { DISPLAY: ':none', VEXEL_BROWSER_PATH: browser };
}

export function startProcess(options: LaunchOptions) {
  const { dir, env, args = [], firstRun, maxOpenFiles, inDeletedFolder, deadFolder, display, program } = options;
  const home = path.join(dir, 'home');
  const userData = path.join(dir, 'data');
  const dataDir = path.join(userData, 'app-data');
  const browser = path.join(dir, 'browser');
  mkdirSync(home, { recursive: true });
  provide(browser, `#!/bin/sh\necho "$1" >> "$0.opened"\n`);
  if (!firstRun) {
    const onboarding = { tavrinOnboardingSeenAt: '2026-01-01T00:00:00.000Z' };
    provide(path.join(home, '.config/vexel/config.json'), JSON.stringify({ onboarding }));
    provide(path.join(dataDir, 'ui-state.json'), JSON.stringify({ memoryNoticeShown: true }));
  }
  const command = [...(program ? [program] : [process.execPath, path.join(root, 'dist/main/main.js')]), ...args];
  if (maxOpenFiles) command.unshift('sh', '-c', `ulimit -n ${maxOpenFiles} && exec "$0" "$@"`);
  if (options.withoutWatches) command.unshift(...WITHOUT_WATCHES);
  if (inDeletedFolder) command.unshift('sh', '-c', 'cd "$(mktemp -d)" && rmdir "$PWD" && exec "$0" "$@"');
  if (deadFolder) command.unshift(...withDeadFolder(deadFolder));
  if (display) command.unshift(...AS_ORDINARY_USER);
  const child = spawn(command[0]!, command.slice(1), {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      PATH: process.env.PATH,
      VEXEL_BROWSER_PATH: process.env.VEXEL_BROWSER_PATH,
      SHELL: '/bin/sh',
      LANG: 'C.UTF-8',
      HOME: home,
      // Without a display, `xdg-open` opens every address with this program.
      BROWSER: browser,
      VEXEL_USER_DATA_DIR: userData,
      VEXEL_CLI_PATH: SCRIPTED_AGENT,
      VEXEL_E2E: '1',
      ...(display ? { DISPLAY: display } : { VEXEL_HEADLESS: '1' }),
      VEXEL_DEBUG_PORT: '0',
      ...(program && packagedEnv(dir)),
      ...env,
    },
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr])
    stream.setEncoding('utf8').on('data', (text: string) => (output += text));
  const ended = new Promise<{ code: number | null; signal: NodeJS.Signals | null }>((resolve) => {
    child.on('exit', (code, signal) => resolve({ code, signal }));
  });
  const opened = () =>
    existsSync(`${browser}.opened`) ? readFileSync(`${browser}.opened`, 'utf8').trim().split('\n') : [];
  const windowAddress = () => debugAddress(path.join(userData, 'window'));
  return { child, ended, home, dataDir, opened, output: () => output, windowAddress };
}

export async function launch(options: LaunchOptions): Promise<Application> {
  const { child, ended, output, windowAddress, ...places } = startProcess(options);
  let browser: Browser | undefined;

  async function attach(): Promise<Page> {
    await browser?.close();
    const deadline = Date.now() + 60_000;
    for (;;) {
      try {
        browser = await chromium.connectOverCDP(windowAddress() ?? '', { timeout: 10_000 });
        const page = browser.contexts()[0]?.pages()[0];
        if (page) {
          page.setDefaultTimeout(60_000);
          return page;
        }
        await browser.close();
      } catch (error) {
        if (Date.now() > deadline || child.exitCode !== null)
          throw new Error(`No window.\n${output()}`, { cause: error });
      }
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
  }

  async function waitForPage(): Promise<Page> {
    const page = await attach();
    await page.waitForURL(/^https:/);
    await page.locator('#root > *').first().waitFor({ state: 'attached' });
    return page;
  }

  const page = await waitForPage().catch((error: unknown) => {
    // Nothing else would end this process.
    child.kill('SIGKILL');
    throw error;
  });
  return {
    ...places,
    page,
    process: child,
    output,
    ended,
    attach,
    async quit() {
      child.kill('SIGTERM');
      const result = await ended;
      await browser?.close().catch(() => {});
      return result;
    },
  };
}

/** Returns the running processes of a launch, which are found by the folder in their command lines. */
export function leftovers(dir: string): string[] {
  return readdirSync('/proc')
    .map((pid) => `${pid} ${commandLine(pid)}`)
    .filter((line) => line.includes(dir));
}

/** Returns an empty string for a process that has exited, even if its parent hasn't noticed yet. */
function commandLine(pid: string): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ');
  } catch {
    return '';
  }
}
