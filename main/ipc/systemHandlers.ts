// The window and the system: full screen, light or dark, and the address check that a page can make.
import { z } from 'zod';
import { getCurrentWindow } from '@/main/core/mainWindow';
import { APP_VERSION } from '@/shared/constants/build';
import type { IpcServices } from './services';
import { registerHandler, validate } from './registerHandler';

const overlayThemeSchema = z.object({ resolvedTheme: z.enum(['dark', 'light']) });

function liveWindow() {
  const window = getCurrentWindow();
  return window && !window.isDestroyed() ? window : null;
}

export function registerSystemHandlers({ channels, appearanceTracker }: IpcServices): string[] {
  return [
    registerHandler(channels, 'ping', () => 'pong'),
    registerHandler(channels, 'toggleFullscreen', () => {
      const window = liveWindow();
      window?.setFullScreen(!window.isFullScreen());
    }),
    registerHandler(channels, 'isFullScreen', () => liveWindow()?.isFullScreen() ?? false),
    registerHandler(channels, 'getAppearance', () => appearanceTracker.getAppearance()),
    // The window has no title-bar overlay of its own to colour, so only the payload's form matters.
    registerHandler(channels, 'setWindowOverlayTheme', (payload) => {
      validate('setWindowOverlayTheme', overlayThemeSchema, payload);
    }),
    registerHandler(channels, 'getAppVersion', () => APP_VERSION),
  ];
}
