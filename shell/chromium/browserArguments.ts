// How each of the application's browsers is started.

export interface WindowArguments {
  headless: boolean;
  debugPort?: string;
  hasDevServer: boolean;
  startPage: string;
  size: { width: number; height: number };
  position?: { x: number; y: number };
}

/** Without a display Chromium tells the page that there is no mouse, and the page would look as nobody sees it. */
const WITH_MOUSE =
  '--blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4';

const WITHOUT_DISPLAY = ['--headless=new', '--disable-gpu', WITH_MOUSE];

/**
 * The address that a window starts with. The title bar shows everything after the colon until the page has a title. A
 * web address would fail before the shell could answer the request, and the window would briefly show an error page.
 */
export const startPage = (title: string): string => `data:${title},`;

/** A blank page with the title and the colour of the application. */
export const blankPage = (title: string, color: string): string =>
  `data:text/html,${encodeURIComponent(`<title>${title}</title><body style="background:${color}">`)}`;

export const windowArguments = (options: WindowArguments): string[] => [
  ...(options.debugPort
    ? [`--remote-debugging-port=${options.debugPort}`, '--remote-debugging-address=127.0.0.1']
    : []),
  `--app=${options.startPage}`,
  `--window-size=${options.size.width},${options.size.height}`,
  ...(options.position ? [`--window-position=${options.position.x},${options.position.y}`] : []),
  ...(options.headless ? WITHOUT_DISPLAY : []),
  // A covered window goes on painting replies as they come.
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  '--hide-crash-restore-bubble',
  // What the page stores is on the disk a second later, not after up to a minute: drafts outlive a sudden end.
  '--enable-aggressive-domstorage-flushing',
  // No page that comes back from memory. And a sandboxed document may not reach a development server on this machine
  // otherwise.
  `--disable-features=Translate,BackForwardCache${options.hasDevServer ? ',LocalNetworkAccessChecks' : ''}`,
  // Sandboxed documents share a process otherwise, and one whose script never ends would stop all others. And a frame
  // can be kept from taking the focus, and what the user types, by itself.
  '--enable-features=IsolateSandboxedIframes:grouping/per-document,BlockingFocusWithoutUserActivation',
  ...(process.platform === 'linux' ? ['--class=vexel-tavrin'] : []),
];

/** The embedded views are drawn by the window's page, so their own browser needs no display. */
export const viewArguments = (scaleFactor: number): string[] => [
  ...WITHOUT_DISPLAY,
  // The frames of a page ignore a pixel ratio that is only emulated.
  `--force-device-scale-factor=${scaleFactor}`,
  // Its own first window and the menu of its address bar would each cost a process.
  '--no-startup-window',
  // Asks in a dialog that nobody sees, and until it is answered the page gets no input.
  '--disable-blink-features=GetDisplayMedia',
  // No page that comes back from memory, where the shell's script would not tell of it, or that loads ahead.
  '--disable-features=Translate,BackForwardCache,Prerender2,WebUIOmniboxPopup,WebUIOmniboxAimPopup',
];
