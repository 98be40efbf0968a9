// Keeps a packaged build up to date: checks the feed, downloads and unpacks a newer version while the application is
// running, and installs it on exit. Even if the application is killed in between, the launcher finds a complete
// version.
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { KeyValueStore, UpdateCheckResult, Updater, UpdaterEvents } from '../../contract';
import { Emitter } from '../emitter';
import type { Feed } from './feed';
import type { Release } from './release';

export interface Installation {
  /** The running version. */
  version: string;
  /** The publisher's Ed25519 public key in PEM format. */
  publicKey: string;
  /** The folder that contains `versions/`, the link `current` to one of them, and the launcher. */
  installDir: string;
}

/** The program that starts the version to which the link `current` points. */
export const LAUNCHER = 'vexel-tavrin';

/** Stores which version the last exit should have installed, and which one was running. */
const INSTALL_KEY = 'shell.install';

export interface UpdaterContext {
  /** Unset if the application isn't installed, e.g. in a checkout; then there are no updates. */
  settings?: Installation;
  userDataDir(): string;
  store: KeyValueStore;
  /** Quits the application and starts it again. */
  restart(): void;
}

class CancellationError extends Error {
  override name = 'CancellationError';

  constructor() {
    super('cancelled');
  }
}

export class ReleaseUpdater extends Emitter<UpdaterEvents> implements Updater {
  logger?: Updater['logger'];
  autoDownload = true;
  autoInstallOnAppQuit = true;
  private feed: Feed = { url: '' };
  private offered?: Release;
  /** The version that is unpacked and can be installed on exit. */
  private staged?: string;
  private download?: { outcome: Promise<void>; cancel(): void };
  private mustInstall = false;

  constructor(private readonly context: UpdaterContext) {
    super();
  }

  setFeedURL({ url, channel }: Parameters<Updater['setFeedURL']>[0]): void {
    this.feed = { url, channel };
    void this.removeLeftovers();
  }

  async checkForUpdates(): Promise<UpdateCheckResult | null> {
    const { settings } = this.context;
    if (!settings) return null;
    try {
      const { findNewer } = await import('./feed');
      const release = await findNewer(this.feed, settings.version, settings.publicKey);
      if (!release) {
        // Delete the last download: its version has been installed or is no longer offered.
        if (!this.staged && !this.download) await rm(this.downloadsDir(), { recursive: true, force: true });
        this.emit('update-not-available', undefined);
        return null;
      }
      this.offered = release;
    } catch (error) {
      this.emit('error', error as Error);
      throw error;
    }
    this.emit('update-available', { version: this.offered.version });
    const cancellationToken = { cancel: () => this.download?.cancel() };
    // Read this only now, because a listener may have changed it.
    if (!this.autoDownload) return { cancellationToken };
    const downloadPromise = this.startDownload(this.offered);
    downloadPromise.catch((error: Error) => {
      if (!(error instanceof CancellationError)) this.emit('error', error);
    });
    return { cancellationToken, downloadPromise };
  }

  async downloadUpdate(): Promise<void> {
    if (!this.offered) throw new Error('No update is available.');
    await this.startDownload(this.offered);
  }

  quitAndInstall(): void {
    if (!this.staged) throw new Error('No update is ready to install.');
    // Ignore a second call: a second request to quit would end the application immediately, even if data is still being
    // saved.
    if (this.mustInstall) return;
    this.mustInstall = true;
    this.context.restart();
  }

  takeFailedInstall(): string | null {
    const { settings, store } = this.context;
    const { version, over } = Object(store.get(INSTALL_KEY)) as { version?: unknown; over?: unknown };
    if (typeof version !== 'string') return null;
    store.set(INSTALL_KEY, undefined).catch((error: unknown) => this.logger?.warn(error));
    return over === settings?.version ? version : null;
  }

  /** Called on exit, when the files of the running version are no longer needed. */
  async finish(): Promise<void> {
    // Nobody needs to be notified of the cancellation any more.
    this.removeAllListeners();
    this.download?.cancel();
    const { settings, store } = this.context;
    if (!settings || !this.staged || !(this.mustInstall || this.autoInstallOnAppQuit)) return;
    try {
      // If this can't be stored, install the update anyway. A failed installation just isn't reported on the next
      // start.
      const note = { version: this.staged, over: settings.version };
      await store.set(INSTALL_KEY, note).catch((error: unknown) => this.logger?.warn(error));
      const { linkVersion } = await import('./installation');
      await linkVersion(settings.installDir, this.staged);
    } catch (error) {
      this.logger?.error(error);
    }
  }

  /** Starts the download, or returns the one that is already running. */
  private startDownload(release: Release): Promise<void> {
    if (!this.download) {
      const abort = new AbortController();
      const outcome = this.stage(release, abort.signal).finally(() => (this.download = undefined));
      this.download = { outcome, cancel: () => abort.abort() };
    }
    return this.download.outcome;
  }

  private async stage(release: Release, signal: AbortSignal): Promise<void> {
    const { version } = release;
    const { installDir } = this.context.settings!;
    const file = join(this.downloadsDir(), 'update.tar.gz');
    try {
      const [{ fetchArchive, isArchiveOf }, { addVersion }] = await Promise.all([
        import('./feed'),
        import('./installation'),
      ]);
      const isKept = await isArchiveOf(release, file);
      if (!isKept || this.staged !== version) {
        if (this.staged === version) this.staged = undefined;
        const provide = async () => {
          const onProgress = (percent: number) => this.emit('download-progress', { percent });
          if (!isKept) await fetchArchive(this.feed, release, file, signal, onProgress);
          return file;
        };
        await addVersion(installDir, version, provide, signal);
        this.staged = version;
      }
    } catch (error) {
      if (!signal.aborted) throw error;
      this.emit('update-cancelled', { version });
      throw new CancellationError();
    }
    this.emit('update-downloaded', { version });
  }

  private downloadsDir(): string {
    return join(this.context.userDataDir(), 'updates');
  }

  private async removeLeftovers(): Promise<void> {
    const { settings } = this.context;
    if (!settings) return;
    try {
      const { removeLeftovers } = await import('./installation');
      await removeLeftovers(settings.installDir, settings.version);
    } catch (error) {
      this.logger?.warn(error);
    }
  }
}
