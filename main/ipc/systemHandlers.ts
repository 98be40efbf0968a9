// The window and the system: full screen, screenshots, the light or dark theme, the clipboard, and a connection test.
import { z } from 'zod';
import { CHOSEN_THEME_KEY, getCurrentWindow } from '@/main/core/window/mainWindow';
import { registerHandler, validate } from './registerHandler';
import type { IpcServices } from './services';
import { captureWindow } from './windowCapture';

const overlayThemeSchema = z.object({ resolvedTheme: z.enum(['dark', 'light']) });

const PNG_DATA_URL = /^data:image\/png;base64,[A-Za-z0-9+/=]+$/;
const MAX_PNG_DATA_URL_CHARS = 64 * 1024 * 1024;
const copyPngSchema = z.object({
  dataUrl: z.string().max(MAX_PNG_DATA_URL_CHARS).regex(PNG_DATA_URL, 'dataUrl must be a base64 PNG data URL'),
});

function liveWindow() {
  const window = getCurrentWindow();
  return window && !window.isDestroyed() ? window : null;
}

export function registerSystemHandlers(services: IpcServices): string[] {
  const { appearanceTracker, browserViewManager, channels, clipboard, host } = services;
  return [
    registerHandler(channels, 'ping', () => 'pong'),
    registerHandler(channels, 'toggleFullscreen', () => {
      const window = liveWindow();
      window?.setFullScreen(!window.isFullScreen());
    }),
    registerHandler(channels, 'isFullScreen', () => liveWindow()?.isFullScreen() ?? false),
    registerHandler(channels, 'hasScreenReader', () => liveWindow()?.hasScreenReader() ?? false),
    registerHandler(channels, 'captureWindowScreenshot', () => {
      const window = liveWindow();
      return window && captureWindow(window, browserViewManager.active());
    }),
    registerHandler(channels, 'getAppearance', () => appearanceTracker.getAppearance()),
    // The operating system draws the window's frame itself, but embedded pages follow this theme and the next window
    // opens with it.
    registerHandler(channels, 'setWindowOverlayTheme', async (payload) => {
      const { resolvedTheme } = validate('setWindowOverlayTheme', overlayThemeSchema, payload);
      browserViewManager.setAppearance(resolvedTheme);
      const chosen = resolvedTheme === appearanceTracker.getAppearance() ? undefined : resolvedTheme;
      if (host.state.get(CHOSEN_THEME_KEY) !== chosen) await host.state.set(CHOSEN_THEME_KEY, chosen);
    }),
    registerHandler(channels, 'copyPng', async (payload) => {
      const { dataUrl } = validate('copyPng', copyPngSchema, payload);
      const png = Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64');
      if (!(await clipboard.writeImage(png))) throw new Error('copyPng: dataUrl did not decode to an image');
    }),
  ];
}
