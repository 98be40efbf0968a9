// The updater that the rest of the application uses. It checks for a newer version every hour and decides which
// statuses the user sees. Hourly checks are silent unless they find something, a staged update is replaced if the feed
// has a newer one, and a failure at startup is shown only once.
import { createLogger } from '@/main/core/logging';
import type { UpdateSource, UpdateStatus } from '@/shared/types/updates';
import { AutoUpdater, type AutoUpdaterOptions } from './autoUpdater';
import { compareVersions } from './versions';

const log = createLogger('intervalUpdater');

const PERIODIC_CHECK_INTERVAL_MS = 60 * 60 * 1000;

/** What the log says about the statuses that a silent check doesn't show. */
const QUIET_STATUSES: Partial<Record<UpdateStatus['status'], string>> = {
  checking: 'cached-cycle tick: suppressing checking emit',
  available: 'cached-cycle tick: suppressing re-announce of staged version',
  idle: 'cached-cycle tick: no update on feed, staged update kept',
  downloaded: 'cached-cycle tick: staged update re-validated, no re-download',
};

export class IntervalUpdater {
  private readonly inner: AutoUpdater;
  private periodicTimer?: NodeJS.Timeout;
  private disposed = false;
  /** The last status that was shown to the user. */
  private lastShown?: UpdateStatus;
  /** The version that is downloaded and waits for a restart. */
  private stagedVersion?: string;
  /**
   * True for an hourly check while a version is staged. Such a check only looks for a newer version, and is silent
   * until it finds one.
   */
  private quietCachedCycle = false;
  /** True if such a check has found that the staged version is damaged, and is downloading it again. */
  private quietRepairDownload = false;
  /** The version that the statuses refer to, including statuses that were not shown. */
  private lastTargetVersion: string | null = null;

  constructor(private readonly options: AutoUpdaterOptions) {
    this.inner = new AutoUpdater({ ...options, emit: (status) => this.applyPeriodicPolicy(status) });
  }

  async start(): Promise<void> {
    await this.inner.start();
    if (!this.options.isPackaged || this.disposed) return;
    this.periodicTimer = setInterval(() => this.periodicTick(), PERIODIC_CHECK_INTERVAL_MS).unref();
    log.info('hourly update timer armed');
  }

  dispose(): void {
    this.disposed = true;
    clearInterval(this.periodicTimer);
    this.inner.dispose();
  }

  /** Sends the status of a waiting update to a page that has just loaded, because no check would repeat it. */
  announceToPage(): void {
    if (this.lastShown && ['available', 'downloaded'].includes(this.lastShown.status))
      this.options.emit(this.lastShown);
  }

  /** A check that the user has requested. It is skipped while an update is downloading or waiting for a restart. */
  async checkForUpdates(): Promise<void> {
    // The last hourly check may have been silent. If no version is staged any more, e.g. after a failed install, the
    // user must see the result of this check.
    if (this.lastStatus !== 'downloaded') this.quietCachedCycle = false;
    if (this.isDownloadInFlight() || this.lastStatus === 'downloaded') {
      return log.info('manual check skipped: update downloading or staged');
    }
    this.options.records.clearUpdateFailureRecord();
    await this.inner.checkForUpdates('manual');
  }

  downloadUpdate(): Promise<void> {
    return this.inner.downloadUpdate();
  }

  cancelUpdateDownload(): void {
    this.inner.cancelUpdateDownload();
  }

  installUpdate(): void {
    this.inner.installUpdate();
  }

  /** Skipped, not queued, while another check or download runs, because their events could not be told apart. */
  private periodicTick(): void {
    if (this.inner.isCheckInFlight()) return log.info('periodic tick skipped: check in flight');
    if (this.isDownloadInFlight()) return log.info('periodic tick skipped: download in flight');
    this.quietCachedCycle = this.lastStatus === 'downloaded';
    this.quietRepairDownload = false;
    void this.inner.checkForUpdates('periodic');
  }

  private isDownloadInFlight(): boolean {
    return this.inner.isDownloadPending() || this.lastStatus === 'downloading';
  }

  private applyPeriodicPolicy(message: UpdateStatus): void {
    if (message.version) this.lastTargetVersion = message.version;
    if (!this.applyStatusPolicy(message)) return this.show(message);
    const line = QUIET_STATUSES[message.status];
    if (line) log.info(line);
  }

  private get lastStatus(): UpdateStatus['status'] | undefined {
    return this.lastShown?.status;
  }

  private show(message: UpdateStatus): void {
    this.lastShown = message;
    this.options.emit(message);
  }

  /** Updates the state. Returns true if the status must not be shown. The policies below do the same. */
  private applyStatusPolicy(message: UpdateStatus): boolean {
    switch (message.status) {
      case 'checking':
      case 'idle':
        return this.quietCachedCycle;
      case 'available':
        return this.quietCachedCycle && this.applyAvailablePolicy(message.version ?? '');
      case 'downloading':
        // The staged version is only verified. A download means that it was damaged and is being replaced.
        if (this.quietCachedCycle) this.quietRepairDownload = true;
        return this.quietCachedCycle;
      case 'downloaded':
        this.stagedVersion = message.version;
        if (!this.quietCachedCycle) this.options.updater.autoInstallOnAppQuit = true;
        return this.quietCachedCycle;
      case 'error':
        return this.applyErrorPolicy(message);
      case 'updated':
        return false;
    }
  }

  /** Only a version that is newer than the staged one is shown. If the versions can't be compared, the user decides. */
  private applyAvailablePolicy(version: string): boolean {
    const { updater } = this.options;
    const order = this.stagedVersion === undefined ? undefined : compareVersions(version, this.stagedVersion);
    if (order !== undefined && order <= 0) {
      if (order < 0) {
        log.info('feed rollback: autoDownload gated off for this check');
        updater.autoDownload = false;
      }
      return true;
    }
    this.quietCachedCycle = false;
    log.info('update available:', version);
    if (!updater.autoDownload) {
      log.info('staged installer superseded: autoInstallOnAppQuit gated off');
      updater.autoInstallOnAppQuit = false;
    }
    return false;
  }

  private applyErrorPolicy({ reason = 'generic', source }: UpdateStatus): boolean {
    const { records } = this.options;
    const known = records.getUpdateFailureRecord();
    const isKnown = known?.reason === reason && known.version === this.lastTargetVersion;
    records.setUpdateFailureRecord({
      reason,
      version: this.lastTargetVersion,
      count: isKnown ? known.count + 1 : 1,
    });
    if (source === 'periodic') {
      if (this.quietCachedCycle && this.quietRepairDownload) this.clearStagedAfterFailedQuietRepair();
      else this.restoreAfterSuppressedError(source);
      return true;
    }
    if (source === 'manual' || !isKnown) return false;
    log.warn('update failure already notified for this reason and version, suppressing:', reason);
    this.restoreAfterSuppressedError(source);
    return true;
  }

  /** Without this, the user would see "checking" or "downloading" forever. */
  private restoreAfterSuppressedError(source: UpdateSource): void {
    if (this.lastStatus === 'checking' || this.lastStatus === 'downloading') this.show({ status: 'idle', source });
  }

  /** The damaged version is gone, so a restart would install nothing. The next check downloads it again. */
  private clearStagedAfterFailedQuietRepair(): void {
    log.warn('cached-cycle tick: cache-repair download failed, clearing staged state');
    this.stagedVersion = undefined;
    this.quietCachedCycle = false;
    this.quietRepairDownload = false;
    this.show({ status: 'idle', source: 'periodic' });
  }
}
