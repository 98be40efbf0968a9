// What the application expects of the desktop shell that draws its window.
// The rest of the application knows these interfaces only, so that another runtime can be put under them.
// Addresses here are always the application's own (`vexel://app/…`), whatever the window's program calls them.

export type Unsubscribe = () => void;

/** Typed events: each name of `Events` with the record that its listeners get. */
export interface Emits<Events> {
  on<Name extends keyof Events>(event: Name, listener: (details: Events[Name]) => void): Unsubscribe;
  once<Name extends keyof Events>(event: Name, listener: (details: Events[Name]) => void): Unsubscribe;
}

/** An event whose usual consequence a listener can call off, before it returns. */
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
  /** Only where the platform has one. */
  readonly dock?: Dock;
  readonly power: Power;
  readonly system: SystemOpener;
  readonly store: KeyValueStore;
  readonly metrics: Metrics;
  readonly updater: Updater;
}

// --- Lifecycle

export interface AppEvents {
  /** The application was asked to quit. Unless a listener prevents it, it ends with status 0. */
  'before-quit': Preventable;
  /** The user opens the application again while it runs without a window. */
  activate: void;
  /** Another start was refused the lock; its command line and working directory. */
  'second-instance': { argv: string[]; cwd: string };
  /** The operating system hands over an address of the application's scheme. */
  'open-url': Preventable & { url: string };
  /** The last window closed. Never raised once a quit was requested. */
  'window-all-closed': void;
}

export interface AppLifecycle extends Emits<AppEvents> {
  /** The folder for the shell's own state: profile, key-value store, lock. Set it before anything else is used. */
  getUserDataDir(): string;
  setUserDataDir(dir: string): void;
  /** False: another instance of this user-data directory runs and has received this process's command line. */
  requestSingleInstanceLock(): Promise<boolean>;
  /** Settles when windows can be created and displays and appearance are known. */
  whenReady(): Promise<void>;
  /** Asks the application to quit: raises `before-quit`. */
  quit(): void;
  /** Ends the process without raising anything; windows are closed first, by force if they don't answer. */
  exit(code: number): Promise<never>;
  /** Has the application started again once this process has ended: from that executable, or from where it is now. */
  relaunch(executable?: string): void;
  /** The program that runs the application, as it was started. */
  getExecutablePath(): string;
  /** Brings the application to the front, also from behind another one. */
  focus(): void;
  /** Whether the operating system now hands this scheme's addresses to the installed application. Never rejects. */
  isSchemeHandler(scheme: string): Promise<boolean>;
}

// --- Addresses that the application serves

export interface SchemeDeclaration {
  scheme: string;
  privileges: {
    standard?: boolean;
    secure?: boolean;
    stream?: boolean;
    fetch?: boolean;
    cors?: boolean;
    /** Embedded views may load from it, and there each top folder is an origin of its own. From no other scheme here. */
    views?: boolean;
  };
}

export interface SchemeRequest {
  /** As the page wrote it: `vexel://app/index.html`, `attachment://…`. */
  url: string;
  method: string;
  headers: Record<string, string>;
  /** Of a request from an embedded view. */
  view?: {
    /** The document that the view showed last, whatever it says of itself; empty before the first. */
    documentUrl: string;
    /** It asks for the view's next document. */
    isNavigation: boolean;
  };
}

export interface SchemeResponse {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array | string;
}

export interface Schemes {
  /** Once, before the shell is ready. */
  declare(declarations: SchemeDeclaration[]): void;
  /** Answers every request of a declared scheme. A handler that throws fails the request. */
  handle(scheme: string, handler: (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>): void;
  /** Rewrites the headers of the documents that come from the development server. */
  rewriteDevServerHeaders(rewrite: (headers: Record<string, string>, url: string) => Record<string, string>): void;
}

// --- Messages between the main process and the page

/** Who sent a message, as the shell knows it; nothing of it comes from the message. */
export interface ChannelSender {
  /** Address of the sending frame; null when it has none of its own (a sandboxed frame, a `data:` page). */
  frameUrl: string | null;
  page: Page;
}

/**
 * Values are plain data: null, booleans, numbers, text, lists, records, bytes (`Uint8Array`, `ArrayBuffer`) and
 * undefined, each arriving as what it was at any depth.
 */
export interface Channels {
  /** Answers requests; a later handler of the same channel replaces the earlier one. Requests never time out. */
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
  /** If the user makes the window smaller, it grows back to this size. */
  minSize?: Size;
  /** Without a position the desktop places the window. */
  x?: number;
  y?: number;
  /** `#rrggbb`; stands until the page has painted. */
  backgroundColor: string;
  maximized?: boolean;
}

export interface WindowEvents {
  /** The first page has painted its first content. */
  'ready-to-show': void;
  /** The window is gone; its last bounds can still be read. */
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
   * Creates a window, one at a time. Until its first page has painted it stands in its background colour, or is hidden
   * where the platform can hide it.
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
  minimize(): void;
  /** Back from minimised. */
  restore(): void;
  maximize(): void;
  unmaximize(): void;
  setFullScreen(on: boolean): void;
  close(): void;
  getBounds(): Rectangle;
  /** The bounds that the window returns to when it is neither maximised, minimised nor full screen. */
  getNormalBounds(): Rectangle;
  setBounds(bounds: Partial<Rectangle>): void;
  /** Size of the page's area, in its own pixels. */
  getContentSize(): Size;
}

export interface PageEvents {
  /** A new document stands in the window; its address. */
  navigated: { url: string };
  /** A document and all that it needs have loaded. */
  loaded: { url: string };
  /** The page's process ended. `clean-exit` is no failure. */
  gone: { reason: 'clean-exit' | 'crashed' | 'killed' | 'oom' | 'launch-failed' | 'abnormal-exit'; exitCode: number };
  /** The page has not answered for some seconds. */
  unresponsive: void;
  responsive: void;
  /** The page wants to open a window. The shell never opens one. */
  'new-window': { url: string };
  /** The page wants to go to another document; unless prevented it goes, where the address can be shown. */
  'will-navigate': Preventable & { url: string };
  /** The user asked for a context menu, and the page has none of its own there. */
  'context-menu': ContextMenuRequest;
  'zoom-changed': { factor: number };
}

/** A point and what lies there; the point is one of the window's page, also for a menu within an embedded view. */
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

/** A key with its modifiers; a modifier that is left out may be held or not. */
export interface Shortcut {
  /** As in a key event, letters in lower case: `r`, `i`, `F5`. */
  key: string;
  /** Ctrl, or Cmd on macOS. */
  ctrlOrCmd?: boolean;
  shift?: boolean;
  alt?: boolean;
}

export interface Page extends Emits<PageEvents> {
  isDestroyed(): boolean;
  /** Its process ended and no document has been loaded since. */
  isCrashed(): boolean;
  getUrl(): string;
  /** Settles once the document stands in the window, rejects when it cannot be loaded. */
  load(url: string): Promise<void>;
  reload(): void;
  /** How many pixels of the desktop one of the page's own is wide and high. */
  getZoomFactor(): number;
  /**
   * Pushes a value to the application's page. Values and replies arrive in the order in which they were sent; what comes
   * before the page's first subscription to the channel waits for it. Without an application page nothing is sent.
   */
  send(channel: string, value: unknown): void;
  /** Runs a script in the page and gives its (plain) value; rejects when it throws or the page goes away. */
  evaluate(script: string): Promise<unknown>;
  /** Keeps a key from the page and from the window's program, and calls the handler instead. */
  interceptKey(shortcut: Shortcut, handler: () => void): Unsubscribe;
  /** A picture of the page, as PNG. */
  capture(): Promise<Uint8Array>;
  /** Ends the page's process at once, which raises `gone`. */
  crash(): void;
  /** Its process, as far as it is known. */
  getPid(): number | undefined;
  /** Hands over a snapshot of the page's heap in parts. The page stands still meanwhile, which counts as no hang. */
  takeHeapSnapshot(onChunk: (chunk: string) => void): Promise<void>;
  /** Tells where the page's program is when it has not answered for so long, once for each time. It goes on at once. */
  watchForBlocks(thresholdMs: number, onBlocked: (frames: CallFrame[]) => void): Unsubscribe;
}

/** A place in the page's program, the innermost first in a list. */
export interface CallFrame {
  functionName: string;
  url: string;
  /** Both count from 1. */
  line: number;
  column: number;
}

// --- Embedded views: pages of others, shown over a part of the window

export interface ViewEvents {
  /** The page begins or ends to load something. */
  loading: { isLoading: boolean };
  /** A new document stands in the view; its address, also when it could not be loaded. */
  navigated: { url: string };
  /** The address changed within the document. */
  'navigated-within': { url: string };
  'title-changed': { title: string };
  /** The page's process ended, or that of all views. `reload` and `load` begin anew. */
  gone: PageEvents['gone'];
  /** The user clicked or pressed a key in the view. */
  gesture: void;
  /** The page wants to open a window, or a link in one. The shell never opens one. */
  'new-window': { url: string };
  /** The page itself, not `load`, wants to go to another document; unless prevented it goes. */
  'will-navigate': Preventable & { url: string };
  'context-menu': ContextMenuRequest;
}

export interface Views {
  /** A view without a page and without a place, hidden. Its page shares nothing with the window's, and views have cookies in memory only. */
  create(window: AppWindow): View;
  /** What the pages are told that the user prefers. */
  setAppearance(appearance: AppearanceName): void;
}

/** Commands that come before the page is there wait for it, in their order; what is asked is answered at once. */
export interface View extends Emits<ViewEvents> {
  isDestroyed(): boolean;
  /** Empty while it has shown nothing. */
  getUrl(): string;
  getTitle(): string;
  canGoBack(): boolean;
  canGoForward(): boolean;
  load(url: string): void;
  goBack(): void;
  goForward(): void;
  reload(): void;
  stop(): void;
  /** In whole pixels of the desktop, from the top left of the window's page, whatever its zoom. */
  setBounds(bounds: Rectangle): void;
  getBounds(): Rectangle;
  /** A hidden view's page stands nearly still. */
  show(): void;
  hide(): void;
  isShown(): boolean;
  /**
   * Moves the focus into the view; if it is hidden, as soon as it is shown. Does nothing if something else in the
   * window has the focus by then.
   */
  focus(): void;
  /** Keeps a key from the page and calls the handler instead, while the view has the focus. */
  interceptKey(shortcut: Shortcut, handler: () => void): Unsubscribe;
  openDevTools(): void;
  /** A picture of the page, as PNG. */
  capture(): Promise<Uint8Array>;
  /** The process of its page, as far as it is known. */
  getPid(): number | undefined;
  /** Ends the page; the view shows nothing more and its events end. */
  destroy(): void;
}

// --- Desktop

export interface Display {
  bounds: Rectangle;
  /** Without panels and docks. */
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
  /** `separator` draws a line and needs nothing else. */
  type?: 'separator';
  label?: string;
  /** A standard command or menu, with its usual label, keys and action. */
  role?: MenuRole;
  enabled?: boolean;
  checked?: boolean;
  shortcut?: Shortcut;
  submenu?: MenuItem[];
  click?: () => void;
}

export interface Menus {
  /** The application's menu; where the platform shows no menu bar, its keys work all the same. */
  setApplicationMenu(template: MenuItem[]): void;
  /** Shows a context menu at a point of the window's page. With a view, the standard editing commands act on that. */
  popup(window: AppWindow, template: MenuItem[], position: { x: number; y: number }, view?: View): void;
}

export interface OpenDialogOptions {
  title?: string;
  defaultPath?: string;
  files?: boolean;
  directories?: boolean;
  multiple?: boolean;
  /** Extensions without the dot. */
  filters?: { name: string; extensions: string[] }[];
}

export interface Dialogs {
  /** The chosen paths; empty when the user cancelled. */
  showOpenDialog(options: OpenDialogOptions): Promise<string[]>;
  /** Settles when the user has closed the box. Works before the shell is ready and without a window. */
  showErrorBox(title: string, text: string): Promise<void>;
}

export interface Clipboard {
  writeText(text: string): Promise<void>;
  /** False for bytes that are no PNG; the clipboard then keeps what it had. */
  writeImage(png: Uint8Array): Promise<boolean>;
}

export interface NotificationOptions {
  title: string;
  body: string;
  /** Stands below the title, where the platform shows one. */
  subtitle?: string;
  /** A PNG file. */
  iconPath?: string;
}

export interface NotificationEvents {
  /** The desktop has it. */
  shown: void;
  click: void;
  /** It stands on the desktop no more: clicked, dismissed, timed out, or its page was left. */
  close: void;
  /** The desktop did not show it. */
  failed: { reason: string };
}

export interface Notifications {
  isSupported(): boolean;
  /** Shows it as soon as an application page stands in the window, and keeps hold of it until it is closed. */
  show(options: NotificationOptions): Emits<NotificationEvents>;
}

export interface Dock {
  /** Draws the user's eye once. */
  bounce(): void;
  /** An empty text takes the badge away. */
  setBadge(text: string): void;
}

export type Power = Emits<{ resume: void }>;

export interface SystemOpener {
  /** Opens a file or folder with its usual application; rejects when there is none. */
  openPath(path: string): Promise<void>;
  /** Opens an address with the operating system. The caller has checked its scheme. */
  openUrl(url: string): Promise<void>;
  /** Shows a file or folder in the file manager. */
  revealItem(path: string): Promise<void>;
}

/** Keeps small values across runs. */
export interface KeyValueStore {
  get(key: string): unknown;
  /** Settles when the value is on disk. */
  set(key: string, value: unknown): Promise<void>;
}

export interface ProcessFigures {
  type: 'main' | 'window' | 'page' | 'gpu' | 'utility';
  /** What a utility process is for, as its program calls it. */
  name?: string;
  pid: number;
  /** Bytes in memory, now and at most so far. */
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
  /** It is staged, and can be installed. */
  'update-downloaded': { version?: string };
  error: Error;
}

export interface CancellationToken {
  cancel(): void;
}

/** Present when an update is offered. */
export interface UpdateCheckResult {
  cancellationToken: CancellationToken;
  /** With automatic download on: settles with the download, and rejects when that fails or is cancelled. */
  downloadPromise?: Promise<unknown>;
}

/** Looks for newer versions at the feed, fetches them, and installs what is staged while the application exits. */
export interface Updater extends Emits<UpdaterEvents> {
  logger?: Record<'info' | 'warn' | 'error' | 'debug', (message: unknown) => void>;
  /** Read after the listeners of "update-available" have run. */
  autoDownload: boolean;
  /** Read at the exit. */
  autoInstallOnAppQuit: boolean;
  setFeedURL(feed: { provider: 'generic'; url: string; channel?: 'canary' }): void;
  checkForUpdates(): Promise<UpdateCheckResult | null>;
  /** Joins a download that runs. Rejects with a `CancellationError` when it is cancelled. */
  downloadUpdate(token: CancellationToken): Promise<unknown>;
  /** Quits, installs what is staged, and starts it. Throws when nothing can be installed. */
  quitAndInstall(): void;
  /** The version that the last exit was to install, when this start still runs an older one. Told once. */
  takeFailedInstall(): string | null;
  removeAllListeners(): void;
}
