import type { Updater, UpdaterEvents, UpdateCheckResult } from '../../contract';
import { Emitter } from '../emitter';

/** Starts the version to which the link `current` leads. */
export const LAUNCHER = 'vexel-tavrin';

export interface UpdateSettings {
  /** The running version. */
  version: string;
  /** The publisher's Ed25519 key, as PEM. */
  publicKey: string;
  /** Holds `versions/`, the link `current` and the launcher. */
  installDir: string;
}

export class ReleaseUpdater extends Emitter<UpdaterEvents> implements Updater {
  logger?: Updater['logger'];
  autoDownload = true;
  autoInstallOnAppQuit = true;
  setFeedURL(): void {}
  checkForUpdates(): Promise<UpdateCheckResult | null> {
    return Promise.resolve(null);
  }
  downloadUpdate(): Promise<unknown> {
    return Promise.resolve();
  }
  quitAndInstall(): void {
    throw new Error('No update is ready to be installed.');
  }
  takeFailedInstall(): string | null {
    return null;
  }
}
