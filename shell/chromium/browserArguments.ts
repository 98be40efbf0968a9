// The command-line arguments for each of the application's browsers.

export interface WindowArguments {
  headless: boolean;
  debugPort?: string;
  hasDevServer: boolean;
  startPage: string;
  size: { width: number; height: number };
  position?: { x: number; y: number };
}

/**
 * Without a display, Chromium reports to the page that there is no mouse, so the page would not look as it does for
 * users.
 */
const WITH_MOUSE =
  '--blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4';

const WITHOUT_DISPLAY = ['--headless=new', '--disable-gpu', WITH_MOUSE];

/** If XDG_SESSION_TYPE isn't set, Chromium tries only X. */
const ON_DISPLAY = process.env.WAYLAND_DISPLAY && !process.env.DISPLAY ? ['--ozone-platform=wayland'] : [];

const UNUSED_FEATURES = [
  'Translate',
  // Don't restore pages from memory, because the shell's script would not report this.
  'BackForwardCache',
  // Don't ask Google for models that predict what the user does, or for the time.
  'OptimizationHints',
  'NetworkTimeServiceQuerying',
];

/** If Chromium receives this argument several times, it only obeys the last one. */
const disableFeatures = (...others: string[]): string => `--disable-features=${[...UNUSED_FEATURES, ...others].join()}`;

/**
 * The address of the page that a new window shows first. The title bar shows everything after the colon until the page
 * has a title. This isn't a web address, because the browser would request it before the shell can answer, and briefly
 * show an error page. The page is plain text that consists of a space: on a dark desktop, the browser makes plain text
 * pages dark, but not empty ones.
 */
export const startPage = (title: string): string => `data:${title},%20`;

/** A blank page with the application's title and background colour. */
export const blankPage = (title: string, color: string): string =>
  `data:text/html,${encodeURIComponent(`<title>${title}</title><body style="background:${color}">`)}`;

export const windowArguments = (options: WindowArguments): string[] => [
  ...(options.debugPort
    ? [`--remote-debugging-port=${options.debugPort}`, '--remote-debugging-address=127.0.0.1']
    : []),
  `--app=${options.startPage}`,
  `--window-size=${options.size.width},${options.size.height}`,
  ...(options.position ? [`--window-position=${options.position.x},${options.position.y}`] : []),
  ...(options.headless ? WITHOUT_DISPLAY : ON_DISPLAY),
  // Keep painting replies while other windows cover this one.
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  '--hide-crash-restore-bubble',
  // The browser compiles each message to the page as a script. It would keep all of them, until the page crashes.
  '--js-flags=--no-compilation-cache',
  // Write the page's storage to disk after a second, instead of up to a minute, so that drafts survive a crash.
  '--enable-aggressive-domstorage-flushing',
  // With a development server, let sandboxed documents connect to this machine.
  disableFeatures(...(options.hasDevServer ? ['LocalNetworkAccessChecks'] : [])),
  // Without the first feature, sandboxed documents would share a process, so that an endless script in one would block
  // all others. The second one lets a page forbid its frames to take the focus, and with it the user's input.
  '--enable-features=IsolateSandboxedIframes:grouping/per-document,BlockingFocusWithoutUserActivation',
  ...(process.platform === 'linux' ? ['--class=vexel-tavrin'] : []),
];

/** The window's page draws the embedded views, so their own browser doesn't need a display. */
export const viewArguments = (scaleFactor: number): string[] => [
  ...WITHOUT_DISPLAY,
  // Set the pixel ratio here, because frames in a page ignore an emulated one.
  `--force-device-scale-factor=${scaleFactor}`,
  // Don't open a first window, because it would need a process of its own.
  '--no-startup-window',
  // Screen sharing asks for permission in a dialog that nobody can see, and the page receives no input until it is
  // answered.
  '--disable-blink-features=GetDisplayMedia',
  disableFeatures(
    // The same goes for accounts of other sites, identity documents and payments.
    ...['FedCm', 'WebIdentityDigitalCredentials', 'WebPayments'],
    // Don't load pages in advance, and don't start a process for the menu of the address bar.
    ...['Prerender2', 'WebUIOmniboxPopup', 'WebUIOmniboxAimPopup'],
    // Otherwise, nobody could answer a dialog that a page opens while it is already reloading, and the view would be
    // blocked for good.
    'RenderDocument',
  ),
];
