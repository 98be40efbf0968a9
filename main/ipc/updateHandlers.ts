// The application's version, and the user's requests to the updater. Their results are reported by events.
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
