// The interfaces of the desktop shell, which shows the application's window. The rest of the application uses only
// these interfaces, so that the shell can be replaced with one for another runtime. Addresses are always the
// application's own (`vexel://app/…`), whatever the browser calls them internally. Some attributes in the page belong to
// the contract too: see docs/internals/shell.md.

export type Unsubscribe = () => void;

/** Typed events: `Events` maps each name to the details that its listeners receive. */
export interface Emits<Events> {
  on<Name extends keyof Events>(event: Name, listener: (details: Events[Name]) => void): Unsubscribe;
  once<Name extends keyof Events>(event: Name, listener: (details: Events[Name]) => void): Unsubscribe;
}

/** An event whose default action a listener can prevent before it returns. */
export interface Preventable {
  preventDefault(): void;
}

export interface Shell {
  readonly app: AppLifecycle;
  readonly schemes: Schemes;
  readonly channels: Channels;
  readonly windows: Windows;
  readonly views: Views;
  readonly displays: Displays;
  readonly appearance: Appearance;
  readonly menus: Menus;
  readonly dialogs: Dialogs;
  readonly clipboard: Clipboard;
  readonly notifications: Notifications;
  /** Exists only on platforms with a dock. */
  readonly dock?: Dock;
  readonly power: Power;
  readonly system: SystemOpener;
  readonly store: KeyValueStore;
  readonly metrics: Metrics;
  readonly updater: Updater;
}

// --- Lifecycle

export interface AppEvents {
  /** The application was asked to quit. Unless a listener prevents it, the process exits with status 0. */
  'before-quit': Preventable;
  /** The user has opened the application again while it is running without a window. */
  activate: void;
  /** Another instance was started, and exits because this one has the lock. Contains its command line. */
  'second-instance': { argv: string[] };
  /** The operating system passes on an address of the application's scheme. */
  'open-url': Preventable & { url: string };
  /** The last window was closed. Never emitted after a quit was requested. */
  'window-all-closed': void;
}

export interface AppLifecycle extends Emits<AppEvents> {
  /**
   * The folder for the shell's own state: browser profiles, key-value store and lock. Set it before anything else is
   * used.
   */
  getUserDataDir(): string;
  setUserDataDir(dir: string): void;
  /**
   * If another instance with the same user-data directory is running, sends it this process's command line and resolves
   * with false.
   */
  requestSingleInstanceLock(): Promise<boolean>;
  /** Resolves when windows can be created, and displays and appearance are known. */
  whenReady(): Promise<void>;
  /** Asks the application to quit, which emits `before-quit`. */
  quit(): void;
  /** Ends the process without emitting events. Windows are closed first, by force if they don't respond. */
  exit(code: number): Promise<never>;
  /** Starts the application again after this process has ended: the given executable, or by default the current one. */
  relaunch(executable?: string): void;
  /** The program with which the application was started. */
  getExecutablePath(): string;
  /** Brings the application to the front, even from behind another application. */
  focus(): void;
  /** Whether the operating system passes addresses of this scheme on to the installed application. Never rejects. */
  isSchemeHandler(scheme: string): Promise<boolean>;
}

// --- Addresses served by the application

export interface SchemeDeclaration {
  scheme: string;
  privileges: {
    standard?: boolean;
    secure?: boolean;
    stream?: boolean;
    fetch?: boolean;
    cors?: boolean;
    /**
     * Whether embedded views may load addresses of this scheme. In a view, each top-level folder of the scheme is a
     * separate origin.
     */
    views?: boolean;
  };
}

export interface SchemeRequest {
  /** As written by the page: `vexel://app/index.html`, `attachment://…`. */
  url: string;
  method: string;
  headers: Record<string, string>;
  /** Set for requests from an embedded view. */
  view?: {
    /** The address of the document that the view showed last, according to the browser; empty before the first one. */
    documentUrl: string;
    /** Whether the view is requesting its next document. */
    isNavigation: boolean;
  };
}

export interface SchemeResponse {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array | string;
}

export interface Schemes {
  /** Call this once, before the shell is ready. */
  declare(declarations: SchemeDeclaration[]): void;
  /** Handles all requests of a declared scheme. If the handler throws, the request fails. */
  handle(scheme: string, handler: (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>): void;
  /** Changes the headers of documents that come from the development server. */
  rewriteDevServerHeaders(rewrite: (headers: Record<string, string>, url: string) => Record<string, string>): void;
}

// --- Messages between the main process and the page

/** The sender of a message, as determined by the shell and not by the message. */
export interface ChannelSender {
  /** The address of the sending frame; null if it has none of its own (a sandboxed frame, a `data:` page). */
  frameUrl: string | null;
  page: Page;
}

/**
 * Values are plain data: null, booleans, numbers, strings, arrays, objects, bytes (`Uint8Array`, `ArrayBuffer`) and
 * undefined. All of them keep their type at any depth.
 */
export interface Channels {
  /** Handles requests; a later handler for the same channel replaces the earlier one. Requests never time out. */
  handle(channel: string, handler: (sender: ChannelSender, payload: unknown) => unknown): void;
  /** Receives one-way messages. */
  on(channel: string, listener: (sender: ChannelSender, payload: unknown) => void): Unsubscribe;
}

// --- Windows

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Size {
  width: number;
  height: number;
}

export interface WindowOptions {
  width: number;
  height: number;
  /** If the user makes the window smaller than this, it grows back to this size. */
  minSize?: Size;
  /** Without a position, the desktop chooses one. */
  x?: number;
  y?: number;
  /** `#rrggbb`; shown until the page has painted. */
  backgroundColor: string;
  maximized?: boolean;
}

export interface WindowEvents {
  /** The first page has painted for the first time. */
  'ready-to-show': void;
  /** The window is closed; its last bounds can still be read. */
  closed: void;
  focus: void;
  blur: void;
  move: void;
  resize: void;
  maximize: void;
  unmaximize: void;
  'enter-full-screen': void;
  'leave-full-screen': void;
}

export interface Windows {
  /**
   * Creates a window; only one can exist at a time. Until its first page has painted, it shows its background colour,
   * or is hidden if the platform supports that.
   */
  create(options: WindowOptions): AppWindow;
  getAll(): AppWindow[];
}

export interface AppWindow extends Emits<WindowEvents> {
  readonly page: Page;
  isDestroyed(): boolean;
  isFocused(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  isFullScreen(): boolean;
  /** Whether a screen reader or a similar program has read the window since it was opened. */
  hasScreenReader(): Promise<boolean>;
  show(): void;
  focus(): void;
  /** Restores the window if it is minimised. */
  restore(): void;
  setFullScreen(on: boolean): void;
  close(): void;
  getBounds(): Rectangle;
  /** The bounds that the window returns to when it is neither maximised, minimised nor full screen. */
  getNormalBounds(): Rectangle;
  setBounds(bounds: Partial<Rectangle>): void;
  /** The size of the page's area, in CSS pixels. */
  getContentSize(): Size;
}

export interface PageEvents {
  /** The window shows a new document with this address. */
  navigated: { url: string };
  /** A document has finished loading, including its resources. */
  loaded: { url: string };
  /** The page's process has ended. `clean-exit` is not an error. */
  gone: { reason: 'clean-exit' | 'crashed' | 'killed' | 'oom' | 'launch-failed' | 'abnormal-exit'; exitCode: number };
  /** The page has not responded for several seconds. */
  unresponsive: void;
  responsive: void;
  /** This function has kept the page busy for more than a second. */
  'long-script': CodePosition;
  /** The page has tried to open a window. The shell never opens one. */
  'new-window': { url: string };
  /**
   * The page wants to open another document. This happens unless a listener prevents it, provided that the address can
   * be shown.
   */
  'will-navigate': Preventable & { url: string };
  /** The user has opened a context menu at a place where the page has none of its own. */
  'context-menu': ContextMenuRequest;
  'zoom-changed': { factor: number };
}

/**
 * A point in the window's page and what is there. Even for a menu in an embedded view, the coordinates are those of the
 * window's page.
 */
export interface ContextMenuRequest {
  x: number;
  y: number;
  isEditable: boolean;
  editFlags: { canCut: boolean; canCopy: boolean; canPaste: boolean; canSelectAll: boolean };
  selectionText: string;
  linkUrl: string;
  pageUrl: string;
  inputKind: 'mouse' | 'keyboard' | 'touch' | 'pen';
}

/** A key with its modifiers. If a modifier is not specified, it doesn't matter whether it is pressed. */
export interface Shortcut {
  /** As in keyboard events, but letters in lower case: `r`, `i`, `F5`. */
  key: string;
  /** Ctrl, or Cmd on macOS. */
  ctrlOrCmd?: boolean;
  shift?: boolean;
  alt?: boolean;
}

export interface Page extends Emits<PageEvents> {
  isDestroyed(): boolean;
  /** Its process has ended and no document has been loaded since. */
  isCrashed(): boolean;
  getUrl(): string;
  /** Resolves when the window shows the document; rejects if it can't be loaded. */
  load(url: string): Promise<void>;
  reload(): void;
  /** The number of screen pixels per CSS pixel. */
  getZoomFactor(): number;
  /**
   * Sends a value to the application's page. Values and replies arrive in the order in which they were sent. Values
   * that arrive before the page's first subscription to the channel wait for it. If no application page is loaded,
   * nothing is sent. If a value with the same `key` is still waiting because the page is busy, this one may replace it.
   */
  send(channel: string, value: unknown, key?: string): void;
  /** Runs a script in the page and returns its (plain) result. Rejects if the script throws or the page goes away. */
  evaluate(script: string): Promise<unknown>;
  /** Calls the handler for a key, which then reaches neither the page nor the browser. */
  interceptKey(shortcut: Shortcut, handler: () => void): Unsubscribe;
  /** Takes a screenshot of the page, as PNG. */
  capture(): Promise<Uint8Array>;
  /** Ends the page's process immediately, which emits `gone`. */
  crash(): void;
  /** The id of the page's process, if known. */
  getPid(): number | undefined;
  /**
   * Takes a snapshot of the page's heap and passes it to `onChunk` in parts. The page is frozen during this, but
   * doesn't count as unresponsive.
   */
  takeHeapSnapshot(onChunk: (chunk: string) => void): Promise<void>;
}

/** Where a function begins in the page's code. */
export interface CodePosition {
  functionName: string;
  url: string;
  /** Line and column start at 1. */
  line: number;
  column: number;
}

// --- Embedded views: external pages that are shown in a part of the window

export interface ViewEvents {
  /** The page starts or finishes loading. */
  loading: { isLoading: boolean };
  /** The view shows a new document with this address, or failed to load it. */
  navigated: { url: string };
  /** The address has changed within the same document. */
  'navigated-within': { url: string };
  'title-changed': { title: string };
  /** The page's process, or the browser of all views, has ended. `reload` and `load` start a new one. */
  gone: PageEvents['gone'];
  /** The user has clicked or pressed a key in the view. */
  gesture: void;
  /**
   * The page has tried to open a window, or the user has opened a link in a new one. The shell never opens the window.
   */
  'new-window': { url: string };
  /**
   * The page itself wants to open another document, which happens unless a listener prevents it. Not emitted for
   * `load`.
   */
  'will-navigate': Preventable & { url: string };
  'context-menu': ContextMenuRequest;
}

export interface Views {
  /**
   * Creates a hidden view without a page or bounds. Its page shares nothing with the window's page, and all views keep
   * their cookies only in memory.
   */
  create(window: AppWindow): View;
  /** Sets the colour scheme that the pages see as the user's preference. */
  setAppearance(appearance: AppearanceName): void;
}

/** Commands that are given before the page exists are carried out later, in order; queries are answered immediately. */
export interface View extends Emits<ViewEvents> {
  isDestroyed(): boolean;
  /** Empty until the view has shown a page. */
  getUrl(): string;
  getTitle(): string;
  canGoBack(): boolean;
  canGoForward(): boolean;
  load(url: string): void;
  goBack(): void;
  goForward(): void;
  reload(): void;
  stop(): void;
  /** In whole screen pixels, relative to the top left corner of the window's page, whatever its zoom. */
  setBounds(bounds: Rectangle): void;
  getBounds(): Rectangle;
  /**
   * While a view is hidden, its page is almost completely suspended. The element `[data-takes-text="view"]` under it can
   * have the focus in its place, which the view takes over as soon as it is visible.
   */
  show(): void;
  hide(): void;
  isShown(): boolean;
  /** While the view has the focus, calls the handler for a key, which then doesn't reach the page. */
  interceptKey(shortcut: Shortcut, handler: () => void): Unsubscribe;
  openDevTools(): void;
  /** Takes a screenshot of the page, as PNG. */
  capture(): Promise<Uint8Array>;
  /** The id of the page's process, if known. */
  getPid(): number | undefined;
  /** Closes the page. After that, the view shows nothing and emits no events. */
  destroy(): void;
}

// --- Desktop

export interface Display {
  bounds: Rectangle;
  /** The bounds without panels and docks. */
  workArea: Rectangle;
  scaleFactor: number;
}

export interface Displays {
  getAll(): Display[];
}

export type AppearanceName = 'dark' | 'light';

export interface Appearance extends Emits<{ change: AppearanceName }> {
  get(): AppearanceName;
}

export type MenuRole =
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'undo'
  | 'redo'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'toggleFullScreen'
  | 'appMenu'
  | 'editMenu'
  | 'windowMenu';

export interface MenuItem {
  /** `separator` draws a line and needs no other fields. */
  type?: 'separator';
  label?: string;
  /** A standard command or menu with its usual label, shortcut and action. */
  role?: MenuRole;
  enabled?: boolean;
  checked?: boolean;
  shortcut?: Shortcut;
  submenu?: MenuItem[];
  click?: () => void;
}

export interface Menus {
  /** Sets the application's menu. On platforms without a menu bar, its shortcuts still work. */
  setApplicationMenu(template: MenuItem[]): void;
  /**
   * Shows a context menu at a point of the window's page. If a view is given, the standard editing commands apply to
   * it.
   */
  popup(window: AppWindow, template: MenuItem[], position: { x: number; y: number }, view?: View): void;
}

export interface OpenDialogOptions {
  title?: string;
  defaultPath?: string;
  files?: boolean;
  directories?: boolean;
  multiple?: boolean;
  /** File extensions without the dot. */
  filters?: { name: string; extensions: string[] }[];
}

export interface Dialogs {
  /** Returns the selected paths; empty if the user cancelled. */
  showOpenDialog(options: OpenDialogOptions): Promise<string[]>;
  /** Resolves when the user has closed the message. Works even before the shell is ready and without a window. */
  showErrorBox(title: string, text: string): Promise<void>;
}

export interface Clipboard {
  writeText(text: string): Promise<void>;
  /** Returns false if the bytes aren't a PNG image; the clipboard then stays unchanged. */
  writeImage(png: Uint8Array): Promise<boolean>;
}

export interface NotificationOptions {
  title: string;
  body: string;
  /** Shown below the title on platforms that support it. */
  subtitle?: string;
  /** The path of a PNG file. */
  iconPath?: string;
}

export interface NotificationEvents {
  /** The desktop has accepted the notification. */
  shown: void;
  click: void;
  /** The notification has disappeared: clicked, dismissed, timed out, or its page was closed. */
  close: void;
  /** The desktop has not shown the notification. */
  failed: { reason: string };
}

export interface Notifications {
  isSupported(): boolean;
  /** Shows a notification as soon as the window contains an application page, and keeps it until it is closed. */
  show(options: NotificationOptions): Emits<NotificationEvents>;
}

export interface Dock {
  /** Makes the icon in the dock bounce once, to draw the user's attention. */
  bounce(): void;
  /** An empty text removes the badge. */
  setBadge(text: string): void;
}

export type Power = Emits<{ resume: void }>;

export interface SystemOpener {
  /** Opens a file or folder with its default application; rejects if there is none. */
  openPath(path: string): Promise<void>;
  /** Opens an address with the operating system. The caller must have checked its scheme. */
  openUrl(url: string): Promise<void>;
  /** Shows a file or folder in the file manager. */
  revealItem(path: string): Promise<void>;
}

/** Stores small values across restarts. */
export interface KeyValueStore {
  get(key: string): unknown;
  /** Resolves when the value is on disk. */
  set(key: string, value: unknown): Promise<void>;
}

export interface ProcessFigures {
  type: 'main' | 'window' | 'page' | 'gpu' | 'utility';
  /** The purpose of a utility process, as named by the browser. */
  name?: string;
  pid: number;
  /** In bytes: the current memory use and its maximum so far. */
  workingSet: number;
  peakWorkingSet: number;
}

export interface Metrics {
  read(): Promise<ProcessFigures[]>;
}

// --- Updates of a packaged build

export interface UpdaterEvents {
  'update-available': { version: string };
  'update-not-available': void;
  'download-progress': { percent: number };
  'update-cancelled': { version?: string };
  /** The update has been unpacked and can be installed. */
  'update-downloaded': { version?: string };
  error: Error;
}

export interface CancellationToken {
  cancel(): void;
}

/** Returned if an update is available. */
export interface UpdateCheckResult {
  cancellationToken: CancellationToken;
  /**
   * Set if automatic download is enabled. Resolves when the download is complete; rejects if it fails or is cancelled.
   */
  downloadPromise?: Promise<unknown>;
}

/**
 * Looks for newer versions in the feed, downloads them, and installs the downloaded version while the application
 * exits.
 */
export interface Updater extends Emits<UpdaterEvents> {
  logger?: Record<'info' | 'warn' | 'error' | 'debug', (message: unknown) => void>;
  /**
   * Whether to download an update automatically. Read only after the listeners of "update-available" have run, so that
   * they can change it.
   */
  autoDownload: boolean;
  /** Whether to install a downloaded update on exit. Read only then, so it can be changed at any time. */
  autoInstallOnAppQuit: boolean;
  setFeedURL(feed: { provider: 'generic'; url: string; channel?: 'canary' }): void;
  checkForUpdates(): Promise<UpdateCheckResult | null>;
  /** Joins a running download. Rejects with a `CancellationError` if it is cancelled. */
  downloadUpdate(token: CancellationToken): Promise<unknown>;
  /** Quits, installs the downloaded version and starts it. Throws if nothing can be installed. */
  quitAndInstall(): void;
  /**
   * Returns the version that the last exit should have installed, if an older one is still running. Reported only once.
   */
  takeFailedInstall(): string | null;
  removeAllListeners(): void;
}
