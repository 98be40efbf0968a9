// The application's version, and what the user asks of the updater. What comes of that is told by events.
import { APP_VERSION } from '@/shared/constants/build';
import { registerHandler, registerPlainHandler } from './registerHandler';
import type { IpcServices } from './services';

export function registerUpdateHandlers({ appRelocation, autoUpdater, channels }: IpcServices): string[] {
  return [
    registerPlainHandler(channels, 'checkForUpdates', async () => (await autoUpdater()).checkForUpdates()),
    registerPlainHandler(channels, 'downloadUpdate', async () => (await autoUpdater()).downloadUpdate()),
    registerPlainHandler(channels, 'cancelUpdateDownload', async () => (await autoUpdater()).cancelUpdateDownload()),
    registerPlainHandler(channels, 'installUpdate', async () => (await autoUpdater()).installUpdate()),
    registerHandler(channels, 'getAppVersion', () => APP_VERSION),
    registerPlainHandler(channels, 'moveAppToUserApplications', () => appRelocation.moveToUserApplications()),
  ];
}
