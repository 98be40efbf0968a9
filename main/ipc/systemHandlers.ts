// The window and the system: full screen, screenshots, the light or dark theme, the clipboard, and a connection test.
import { z } from 'zod';
import { CHOSEN_THEME_KEY, getCurrentWindow } from '@/main/core/window/mainWindow';
import { type Handlers, on } from './registerHandler';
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

export function systemHandlers(services: IpcServices): Handlers {
  const { appearanceTracker, browserViewManager, clipboard, host } = services;
  return {
    ping: () => 'pong',
    toggleFullscreen: () => {
      const window = liveWindow();
      window?.setFullScreen(!window.isFullScreen());
    },
    isFullScreen: () => liveWindow()?.isFullScreen() ?? false,
    hasScreenReader: () => liveWindow()?.hasScreenReader() ?? false,
    captureWindowScreenshot: () => {
      const window = liveWindow();
      return window && captureWindow(window, browserViewManager.active());
    },
    getAppearance: () => appearanceTracker.getAppearance(),
    // The operating system draws the window's frame itself, but embedded pages follow this theme and the next window
    // opens with it.
    setWindowOverlayTheme: on(overlayThemeSchema, async ({ resolvedTheme }) => {
      browserViewManager.setAppearance(resolvedTheme);
      const chosen = resolvedTheme === appearanceTracker.getAppearance() ? undefined : resolvedTheme;
      if (host.state.get(CHOSEN_THEME_KEY) !== chosen) await host.state.set(CHOSEN_THEME_KEY, chosen);
    }),
    copyPng: on(copyPngSchema, async ({ dataUrl }) => {
      const png = Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64');
      if (!(await clipboard.writeImage(png))) throw new Error('copyPng: dataUrl did not decode to an image');
    }),
  };
}
