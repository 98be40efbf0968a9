// The application's version, and the user's requests to the updater. Their results are reported by events.
import { APP_VERSION } from '@/shared/constants/build';
import type { Handlers } from './registerHandler';
import type { IpcServices } from './services';

export function updateHandlers({ appRelocation, autoUpdater }: IpcServices): Handlers {
  return {
    checkForUpdates: async () => (await autoUpdater()).checkForUpdates(),
    downloadUpdate: async () => (await autoUpdater()).downloadUpdate(),
    cancelUpdateDownload: async () => (await autoUpdater()).cancelUpdateDownload(),
    installUpdate: async () => (await autoUpdater()).installUpdate(),
    getAppVersion: () => APP_VERSION,
    moveAppToUserApplications: () => appRelocation.moveToUserApplications(),
  };
}
