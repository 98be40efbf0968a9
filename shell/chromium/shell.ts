// Implements the desktop shell with an installed Chromium, Chrome or Edge: Node.js runs the main process, and the
// browser shows the window.
//
// Environment variables: VEXEL_BROWSER_PATH sets the browser. Unpackaged builds also support VEXEL_HEADLESS=1 (no
// display needed), VEXEL_DEBUG_PORT=<port> (the browser's debugging port on 127.0.0.1) and VEXEL_TEST_DIALOGS=<file>
// (see dialogs.ts).
import { readFileSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import type { Display, Power, Shell, WindowOptions } from '../contract';
import { SystemAppearance } from './appearance';
import { ChannelRegistry } from './channels';
import { DesktopDialogs } from './dialogs';
import { isDisplayNamed, storedDisplays } from './display';
import { Emitter } from './emitter';
import { findBrowser, findBrowsers, howToGetBrowser } from './findBrowser.mjs';
import { ShellLifecycle } from './lifecycle';
import { ShellMenus } from './menus';
import { ProcessMetrics } from './metrics';
import { DesktopNotifications } from './notifications';
import { profileDirFor } from './profileDir';
import { SchemeRegistry } from './requests';
import { FileStore } from './store';
import { systemOpener } from './system';
import { LAUNCHER, ReleaseUpdater, type Installation } from './updates/updater';
import { ChromiumViews } from './views/views';
import { ChromiumWindow } from './window';

export interface ChromiumShellOptions {
  /** Shown in dialogs, and used as the name of the default user-data directory. */
  appName: string;
  isPackaged: boolean;
  /** The path of the compiled bridge script, which runs in the page before any other script. */
  bridgeScriptPath: string;
  /** The path of the compiled script that runs in the documents of embedded views. */
  insideScriptPath: string;
  /** The page may also be loaded from here (unpackaged builds only). */
  devServerUrl?: string;
  /** Set for an installation that can update itself. */
  updates?: Installation & {
    /** The path of the running program, with all links resolved. */
    program: string;
  };
  log?: (level: 'info' | 'warn' | 'error', message: string, properties?: Record<string, unknown>) => void;
}

/** The keys under which the shell stores its own values, next to the application's. */
const DISPLAYS_KEY = 'shell.displays';
const APPEARANCE_KEY = 'shell.appearance';

const ANOTHER_BROWSER =
  "If you can't fix this, install another browser (Chromium, Chrome or Edge), or choose one with VEXEL_BROWSER_PATH.";
/** How Chromium says that the system doesn't allow its sandbox. */
const SANDBOX_FAILURE = /No usable sandbox|SUID sandbox|new namespace/;
const withoutSandbox = (program: string): string => `\
In a container, none of this helps, because containers usually forbid the sandbox. Set VEXEL_BROWSER_PATH to an \
executable file that starts the browser without it:

#!/bin/sh
exec "${program}" --no-sandbox "$@"`;

export function createChromiumShell(options: ChromiumShellOptions): Shell {
  const env = options.isPackaged ? {} : process.env;
  const isHeadless = env.VEXEL_HEADLESS === '1';
  const hasDisplay = !isHeadless && isDisplayNamed();
  const warn = (message: string, properties?: Record<string, unknown>) => options.log?.('warn', message, properties);

  let window: ChromiumWindow | undefined;
  const openWindow = () => (window && !window.isDestroyed() ? window : undefined);

  const app = new ShellLifecycle({
    appName: options.appName,
    launcher: options.updates && join(options.updates.installDir, LAUNCHER),
    // After an update, the path with which the application was started leads to another version.
    isReplaced: () => options.updates !== undefined && realpathSync(process.argv[1]!) !== options.updates.program,
    prepare,
    hasWindow: () => openWindow() !== undefined,
    focusWindow: () => openWindow()?.focus(),
    finish: async () => {
      await Promise.all([window?.browser.end(), views.end(), updater.finish()]);
      // The position of the closed window may not be on disk yet.
      await store.settled();
    },
  });
  const store = new FileStore(() => join(app.getUserDataDir(), 'state.json'));
  const updater = new ReleaseUpdater({
    settings: options.updates,
    userDataDir: () => app.getUserDataDir(),
    store,
    restart: () => {
      app.relaunch();
      app.quit();
    },
  });
  const schemes = new SchemeRegistry();
  const channels = new ChannelRegistry();
  const menus = new ShellMenus();
  const notifications = new DesktopNotifications();
  const appearance = new SystemAppearance();
  const dialogs = new DesktopDialogs({ hasDisplay, testFile: env.VEXEL_TEST_DIALOGS, page: () => openWindow()?.page });
  let displays: Display[] = [];
  const profileDir = (program: string, name: 'window' | 'views') =>
    profileDirFor(program, join(app.getUserDataDir(), name));
  // A view is always inside the window.
  const windowProgram = () => window!.browser.program;
  const views = new ChromiumViews({
    program: windowProgram,
    profileDir: () => profileDir(windowProgram(), 'views'),
    displays: () => displays,
    headless: isHeadless,
    schemes,
    insideScript: () => readFileSync(options.insideScriptPath, 'utf8'),
    chooseFiles: (options) => dialogs.showOpenDialog(options),
    warn,
  });

  /** Other windows may hide the message, so it is shown again when the user starts the application again. */
  function showUntilRead(message: string): Promise<void> {
    return new Promise((resolve) => {
      const show = () => void dialogs.showErrorBox(options.appName, message).then(resolve, resolve);
      app.on('second-instance', show);
      show();
    });
  }

  /** Reports that no window can be opened, and exits. */
  async function fail(message: string): Promise<never> {
    // If the application was started from the desktop, nobody sees the terminal output.
    if (options.isPackaged && hasDisplay) await showUntilRead(message);
    else console.error(message);
    return app.exit(1);
  }

  async function prepare(): Promise<void> {
    if (!findBrowser()) return fail(howToGetBrowser());
    if (!isHeadless && !hasDisplay) {
      return fail(
        `${options.appName} needs a display to open its window, but neither DISPLAY nor WAYLAND_DISPLAY is set.`,
      );
    }
    displays = storedDisplays(store.get(DISPLAYS_KEY));
    await appearance.ask(store.get(APPEARANCE_KEY));
  }

  function remember(key: string, value: unknown): void {
    if (JSON.stringify(store.get(key)) === JSON.stringify(value)) return;
    store.set(key, value).catch((error: unknown) => warn('state could not be stored', { key, error: String(error) }));
  }

  function create(windowOptions: WindowOptions): ChromiumWindow {
    if (openWindow()) throw new Error('A window is already open.');
    const created = new ChromiumWindow(windowOptions, {
      channels,
      schemes,
      bridgeScript: readFileSync(options.bridgeScriptPath, 'utf8'),
      devServerUrl: options.isPackaged ? undefined : options.devServerUrl,
      reachesLoopback: !options.isPackaged,
      warn,
      programs: findBrowsers(),
      profileDir: (program) => profileDir(program, 'window'),
      browser: { headless: isHeadless, debugPort: env.VEXEL_DEBUG_PORT },
      title: options.appName,
      onAppearance: (dark) => {
        appearance.set(dark ? 'dark' : 'light');
        remember(APPEARANCE_KEY, appearance.get());
      },
      onDisplays: (known) => {
        displays = known;
        remember(DISPLAYS_KEY, known);
      },
      onFailedStart: (reasons) => {
        const message = [`${options.appName} could not open its window.`, ...reasons, ANOTHER_BROWSER];
        if (SANDBOX_FAILURE.test(reasons.join())) message.push(withoutSandbox(findBrowser()!));
        void fail(message.join('\n\n'));
      },
    });
    window = created;
    menus.attach(created);
    notifications.attach(created.page);
    // The application's listeners for this event must run first, because they may store the window's position.
    created.once('closed', () => queueMicrotask(() => app.onLastWindowClosed()));
    return created;
  }

  return {
    app,
    schemes,
    channels,
    windows: { create, getAll: () => [openWindow()].filter((one) => one !== undefined) },
    views,
    displays: { getAll: () => displays },
    appearance,
    menus,
    dialogs,
    clipboard: {
      writeText: async (text) => openWindow()?.page.copy({ 'text/plain': text }),
      writeImage: async (png) => openWindow()?.page.copyImage(png) ?? Promise.reject(new Error('No window is open.')),
    },
    notifications,
    power: new PowerWatch(),
    system: systemOpener,
    store,
    metrics: new ProcessMetrics(async () =>
      (await Promise.all([openWindow()?.browser.listProcesses() ?? [], views.listProcesses()])).flat(),
    ),
    updater,
  };
}

/** Notices when the computer has slept, because the clock then jumps between two ticks. */
class PowerWatch extends Emitter<{ resume: void }> implements Power {
  private static readonly TICK_MS = 5000;
  private static readonly SLEPT_MS = 30_000;
  private last = Date.now();

  constructor() {
    super();
    setInterval(() => {
      const passed = Date.now() - this.last;
      this.last = Date.now();
      if (passed > PowerWatch.SLEPT_MS) this.emit('resume', undefined);
    }, PowerWatch.TICK_MS).unref();
  }
}
