// The one main window: created with the place and size it had, kept on the application's own page, and told
// about full screen. Everything that addresses "the window" asks here which one is current.
import type { Emit } from '@/bridge/events';
import { E2E_QUERY_PARAM, E2E_QUERY_VALUE } from '@/shared/constants/app';
import { devServerUrl } from '@/shared/constants/build';
import { APP_PAGE_URL, APP_SCHEME } from '@/shared/constants/schemes';
import type { AppearanceName, AppWindow, MenuItem, Shell } from '@/shell/contract';
import { showRendererCrashPage } from './crashPage';
import { createLogger } from './logging';
import { installRendererRecovery } from './pageRecovery';
import { DEFAULT_HEIGHT, DEFAULT_WIDTH, WindowStateController, type WindowStateStore } from './windowState';

/** Also the colours of the page's own background, so that nothing flashes before it paints. */
const WINDOW_BACKGROUND: Record<AppearanceName, string> = { dark: '#1a1a23', light: '#f5f5f5' };

let currentWindow: AppWindow | null = null;
export const getCurrentWindow = (): AppWindow | null => currentWindow;
export const setCurrentWindow = (window: AppWindow | null): void => {
  currentWindow = window;
};

/** An address of the application's own page, or of the development server while one is set. */
export function isAppUrl(address: string, developmentServer = devServerUrl(process.env)): boolean {
  if (!URL.canParse(address)) return false;
  const url = new URL(address);
  if (url.protocol === `${APP_SCHEME}:`) return true;
  return Boolean(developmentServer) && url.origin === new URL(developmentServer as string).origin;
}

const EXTERNAL_PROTOCOLS = new Set(['http:', 'https:', 'mailto:', 'tel:', 'file:']);

/** What may be handed to the operating system when the page asks for it. */
export const isSafeExternalUrl = (address: string): boolean =>
  URL.canParse(address) && EXTERNAL_PROTOCOLS.has(new URL(address).protocol);

function pageUrl(): string {
  const url = new URL(devServerUrl(process.env) ?? APP_PAGE_URL);
  if (process.env['VEXEL_E2E'] === '1') url.searchParams.set(E2E_QUERY_PARAM, E2E_QUERY_VALUE);
  return url.href;
}

/** Starts the load; a page that fails to load is the recovery's business. */
export function loadMainWindow(window: AppWindow): void {
  window.page.load(pageUrl()).catch((error: unknown) => {
    createLogger('window').error('page failed to load', error);
  });
}

export interface MainWindowDeps {
  shell: Shell;
  emit: Emit;
  stateStore: WindowStateStore;
  attachContextMenu(window: AppWindow): void;
}

export function createWindow(deps: MainWindowDeps, { deferLoad = false } = {}): AppWindow {
  const { shell, emit } = deps;
  const state = new WindowStateController(deps.stateStore, shell.displays);
  const stored = state.getValidState();
  const appearance = shell.appearance.get();
  const window = shell.windows.create({
    width: stored?.width ?? DEFAULT_WIDTH,
    height: stored?.height ?? DEFAULT_HEIGHT,
    ...(stored && { x: stored.x, y: stored.y }),
    maximized: stored?.isMaximized ?? false,
    backgroundColor: WINDOW_BACKGROUND[appearance],
  });
  state.attach(window);
  deps.attachContextMenu(window);
  window.once('ready-to-show', () => window.show());
  keepOnOwnPages(window, shell);
  if (!deferLoad) loadMainWindow(window);
  setCurrentWindow(window);
  installRendererRecovery(window, {
    loadApp: () => loadMainWindow(window),
    showCrashPage: () => {
      const now = shell.appearance.get();
      showRendererCrashPage(window, pageUrl(), {
        background: WINDOW_BACKGROUND[now],
        foreground: WINDOW_BACKGROUND[now === 'dark' ? 'light' : 'dark'],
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

/** Links to elsewhere open outside; the window itself never leaves the application's pages. */
function keepOnOwnPages({ page }: AppWindow, shell: Shell): void {
  const openOutside = (url: string) => {
    if (!isAppUrl(url) && isSafeExternalUrl(url)) {
      shell.system.openUrl(url).catch((error: unknown) => createLogger('window').warn('link could not be opened', error));
    }
  };
  page.on('new-window', ({ url }) => openOutside(url));
  page.on('will-navigate', (navigation) => {
    if (isAppUrl(navigation.url)) return;
    navigation.preventDefault();
    openOutside(navigation.url);
  });
}

/** No reload among them: reloading is what the recovery does, not the user. */
export const buildApplicationMenuTemplate = (platform = process.platform): MenuItem[] => [
  ...(platform === 'darwin' ? [{ role: 'appMenu' as const }] : []),
  { role: 'editMenu' },
  {
    label: 'View',
    submenu: [{ role: 'resetZoom' }, { role: 'zoomIn' }, { role: 'zoomOut' }, { type: 'separator' }, { role: 'toggleFullScreen' }],
  },
  { role: 'windowMenu' },
];

export function installApplicationMenu(shell: Shell): void {
  shell.menus.setApplicationMenu(buildApplicationMenuTemplate());
  createLogger('menu').info('application menu installed');
}

/** Keys that would reload the page or open its inspector do nothing. */
export function installWindowInputGuard(window: AppWindow): void {
  window.page.interceptKey({ key: 'r', ctrlOrCmd: true, alt: false }, () => {});
  window.page.interceptKey({ key: 'i', ctrlOrCmd: true, shift: true }, () => {});
}
