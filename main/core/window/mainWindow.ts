// The main window. It is created with its previous position and size, stays on the application's own pages, and reports
// when it enters or leaves full screen. Code that needs the current window gets it here.
import type { Emit } from '@/bridge/events';
import { E2E_QUERY_PARAM, E2E_QUERY_VALUE } from '@/shared/constants/app';
import { isTestMode } from '@/shared/constants/build';
import { APP_SCHEME } from '@/shared/constants/schemes';
import { isSafeExternalUrl } from '@/shared/utils/externalUrl';
import type { AppearanceName, AppWindow, MenuItem, Shell } from '@/shell/contract';
import { createLogger } from '../logging';
import { appRendererUrl, isDevelopmentRendererUrl } from '../schemes/appScheme';
import { showRendererCrashPage } from './crashPage';
import { installRendererRecovery } from './pageRecovery';
import { DEFAULT_HEIGHT, DEFAULT_WIDTH, WindowStateController, type WindowStateStore } from './windowState';
import { openLink } from '../openLink';

const log = createLogger('window');

/** Just enough room for the top bar and the composer. */
const MIN_SIZE = { width: 480, height: 360 };

/** The same colours as the page's background, so that nothing flashes before the first paint. */
const WINDOW_BACKGROUND: Record<AppearanceName, string> = { dark: '#1a1a23', light: '#f5f5f5' };

/** Contains the page's theme if it differs from the system's. */
export const CHOSEN_THEME_KEY = 'chosenTheme';

function windowTheme({ store, appearance }: Shell): AppearanceName {
  const chosen = store.get(CHOSEN_THEME_KEY);
  return chosen === 'dark' || chosen === 'light' ? chosen : appearance.get();
}

let currentWindow: AppWindow | null = null;
export const getCurrentWindow = (): AppWindow | null => currentWindow;
export const setCurrentWindow = (window: AppWindow | null): void => {
  currentWindow = window;
};

/** Brings the window to the front, even if it is minimised. */
export function showCurrentWindow(shell: Shell): void {
  if (currentWindow?.isMinimized()) currentWindow.restore();
  currentWindow?.show();
  currentWindow?.focus();
  shell.app.focus();
}

/** Whether an address belongs to the application's own page, whether built or on the development server. */
export const isAppUrl = (address: string): boolean =>
  (URL.canParse(address) && new URL(address).protocol === `${APP_SCHEME}:`) || isDevelopmentRendererUrl(address);

const pageUrl = (): string =>
  appRendererUrl(isTestMode(process.env) ? { [E2E_QUERY_PARAM]: E2E_QUERY_VALUE } : undefined);

/** Starts loading the page. If that fails, the recovery handles it. */
export function loadMainWindow(window: AppWindow): void {
  window.page.load(pageUrl()).catch((error: unknown) => {
    log.error('page failed to load', error);
  });
}

export interface MainWindowDeps {
  shell: Shell;
  emit: Emit;
  stateStore: WindowStateStore;
}

/** With `deferLoad`, the caller loads the page later with `loadMainWindow`. */
export function createWindow({ shell, emit, stateStore }: MainWindowDeps, { deferLoad = false } = {}): AppWindow {
  const state = new WindowStateController(stateStore, shell.displays);
  const stored = state.getValidState();
  const window = shell.windows.create({
    width: stored?.width ?? DEFAULT_WIDTH,
    height: stored?.height ?? DEFAULT_HEIGHT,
    minSize: MIN_SIZE,
    ...(stored && { x: stored.x, y: stored.y }),
    maximized: stored?.isMaximized ?? false,
    backgroundColor: WINDOW_BACKGROUND[windowTheme(shell)],
  });
  state.attach(window);
  window.once('ready-to-show', () => window.show());
  keepOnOwnPages(window, shell);
  if (!deferLoad) loadMainWindow(window);
  setCurrentWindow(window);
  installRendererRecovery(window, {
    loadApp: () => loadMainWindow(window),
    showCrashPage: () => {
      const theme = windowTheme(shell);
      showRendererCrashPage(window, pageUrl(), {
        background: WINDOW_BACKGROUND[theme],
        foreground: WINDOW_BACKGROUND[theme === 'dark' ? 'light' : 'dark'],
      });
    },
  });
  window.on('enter-full-screen', () => emit({ type: 'fullscreenChanged', isFullscreen: true }));
  window.on('leave-full-screen', () => emit({ type: 'fullscreenChanged', isFullscreen: false }));
  window.on('closed', () => {
    if (getCurrentWindow() === window) setCurrentWindow(null);
  });
  return window;
}

/** Links to other addresses open outside the application. The window itself never leaves the application's pages. */
function keepOnOwnPages({ page }: AppWindow, shell: Shell): void {
  const openOutside = (url: string) => {
    if (!isAppUrl(url) && isSafeExternalUrl(url)) {
      openLink(shell.system, url).catch((error: unknown) => log.warn('link could not be opened', error));
    }
  };
  page.on('new-window', ({ url }) => openOutside(url));
  page.on('will-navigate', (navigation) => {
    if (isAppUrl(navigation.url)) return;
    navigation.preventDefault();
    openOutside(navigation.url);
  });
}

/** There is no item for reloading, because the recovery does that when it is necessary. */
export const buildApplicationMenuTemplate = (platform = process.platform): MenuItem[] => [
  ...(platform === 'darwin' ? [{ role: 'appMenu' as const }] : []),
  { role: 'editMenu' },
  {
    label: 'View',
    submenu: [
      { role: 'resetZoom' },
      { role: 'zoomIn' },
      { role: 'zoomOut' },
      { type: 'separator' },
      { role: 'toggleFullScreen' },
    ],
  },
  { role: 'windowMenu' },
];

export function installApplicationMenu(shell: Shell): void {
  shell.menus.setApplicationMenu(buildApplicationMenuTemplate());
  createLogger('menu').info('application menu installed');
}

/**
 * The shortcut for the inspector opens the inspector of the embedded view, not the one of the page. The shortcuts for
 * reloading must reach the page, because Ctrl+R searches the history in a terminal; the desktop shell prevents them
 * from reloading it.
 */
export function installWindowInputGuard(window: AppWindow, inspectView: () => void): void {
  window.page.interceptKey({ key: 'i', ctrlOrCmd: true, shift: true }, inspectView);
}
