// Controls the shell's updater. Runs one check at a time, downloads automatically or on request, and reports every step
// and failure as a status. `IntervalUpdater` decides which of these the user sees.
import { createLogger } from '@/main/core/logging';
import { withDeadline } from '@/main/core/withDeadline';
import type { UpdateSettings } from '@/shared/constants/preferences';
import type { UpdateSource, UpdateStatus } from '@/shared/types/updates';
import type { CancellationToken, UpdateCheckResult, Updater } from '@/shell/contract';
import { classifyUpdateError, isCancellationError, reportUpdateFailure } from './failures';
import { platformUpdateMetadataFile, preflightUpdateMetadata } from './preflight';
import type { UpdateRecords } from './updateRecords';
import { createUpdaterLogger } from './updaterLogger';
import { compareVersions } from './versions';

const log = createLogger('autoUpdater');

const CHECK_FOR_UPDATES_TIMEOUT_MS = 15_000;

export interface AutoUpdaterOptions {
  updater: Updater;
  records: UpdateRecords;
  emit(status: UpdateStatus): void;
  /** Read again for every check, except the channel, which stays the same until the next start. */
  getSettings(): UpdateSettings;
  /** An unpackaged build never updates itself. */
  isPackaged: boolean;
  /** The running version. */
  version: string;
  feedUrl: string;
  /** Whether this user may replace the application at its current location. */
  isBundleDirWritable(): Promise<boolean>;
  fetchFn?: typeof fetch;
}

export class AutoUpdater {
  private readonly updater: Updater;
  private metadataFile = platformUpdateMetadataFile('latest', process.platform);
  private lastAvailableVersion = '';
  /** Cancels the download of the available update. */
  private downloadToken?: CancellationToken;
  /** The updater's events don't say which check they belong to. */
  private currentSource: UpdateSource = 'launch';
  private checkChain: Promise<unknown> = Promise.resolve();
  private checksOutstanding = 0;
  /** The last download that a check started automatically. It never rejects. */
  private downloadTail: Promise<void> = Promise.resolve();
  private downloadPending = false;
  private manualDownload = false;
  private failureReported = false;

  constructor(private readonly options: AutoUpdaterOptions) {
    this.updater = options.updater;
    this.updater.logger = createUpdaterLogger();
  }

  /** Also true while a requested check waits for another one. */
  isCheckInFlight(): boolean {
    return this.checksOutstanding > 0;
  }

  isDownloadPending(): boolean {
    return this.downloadPending;
  }

  /** Resolves when the first check has ended. */
  async start(): Promise<void> {
    if (!this.options.isPackaged) return;
    const { autoDownload, channel } = this.options.getSettings();
    this.metadataFile = platformUpdateMetadataFile(channel, process.platform);
    const url = this.options.feedUrl;
    this.updater.setFeedURL({ provider: 'generic', url, ...(channel === 'canary' && { channel }) });
    this.updater.autoDownload = autoDownload;
    this.updater.autoInstallOnAppQuit = true;
    log.info({ autoDownload, channel }, 'auto-updater starting');
    this.wireEvents();
    this.emitIfJustUpdated();
    this.emitIfInstallFailed();
    await this.checkForUpdates('launch');
  }

  dispose(): void {
    this.updater.removeAllListeners();
  }

  /**
   * A check waits for the previous one and its download, because their events could not be told apart. Resolves when
   * this check has ended, without waiting for its download.
   */
  checkForUpdates(source: UpdateSource): Promise<void> {
    this.checksOutstanding += 1;
    const run = this.checkChain.then(() => this.runCheck(source));
    this.checkChain = run.then(() => this.downloadTail).catch(() => {});
    return run;
  }

  async downloadUpdate(): Promise<void> {
    if (this.isDownloading()) return log.info('downloadUpdate coalesced into in-flight download');
    this.manualDownload = true;
    this.options.records.setLastCancelledVersion(undefined);
    this.currentSource = 'manual';
    this.failureReported = false;
    try {
      // After a cancelled download, check again to get a new token. Without one, the next download could not be
      // cancelled.
      if (!this.downloadToken) await this.askUpdater('manual', 'downloadUpdate re-check error:');
      // If downloads are automatic, the check above has already started this one.
      if (!this.downloadToken || this.downloadPending) return;
      await this.updater.downloadUpdate(this.downloadToken);
    } catch (error) {
      if (!isCancellationError(error)) this.fail(error, 'downloadUpdate error:', 'manual');
    } finally {
      this.manualDownload = false;
    }
  }

  cancelUpdateDownload(): void {
    if (this.isDownloading()) this.downloadToken?.cancel();
  }

  installUpdate(): void {
    try {
      this.updater.quitAndInstall();
    } catch (error) {
      this.fail(error, 'installUpdate error:', 'manual');
    }
  }

  private isDownloading(): boolean {
    return this.downloadPending || this.manualDownload;
  }

  private emitUpdateStatus(status: UpdateStatus['status'], details?: Partial<UpdateStatus>): void {
    this.options.emit({ status, source: this.currentSource, ...details });
  }

  private emitIfJustUpdated(): void {
    const { records, version } = this.options;
    const known = records.getLastKnownVersion();
    if (known !== undefined) {
      const order = compareVersions(version, known);
      if (order === undefined) log.warn('corrupted lastKnownVersion, skipping update detection:', known);
      else if (order > 0) this.emitUpdateStatus('updated', { version });
    }
    if (known !== version) records.setLastKnownVersion(version);
  }

  /** The last exit should have installed a newer version, but the old one is still running. */
  private emitIfInstallFailed(): void {
    const version = this.updater.takeFailedInstall();
    if (version === null) return;
    log.warn('the update was not installed:', version);
    this.emitUpdateStatus('error', { version, reason: 'installFailed' });
  }

  private wireEvents(): void {
    this.updater.on('update-available', ({ version }) => {
      this.lastAvailableVersion = version;
      log.info('update available:', version);
      const isCancelled = version === this.options.records.getLastCancelledVersion();
      if (isCancelled) this.updater.autoDownload = false;
      this.emitUpdateStatus('available', { version, isCancelled });
    });
    this.updater.on('update-not-available', () => {
      log.info('no update available');
      this.emitUpdateStatus('idle');
    });
    this.updater.on('download-progress', ({ percent }) =>
      this.emitUpdateStatus('downloading', {
        version: this.lastAvailableVersion,
        downloadProgress: Math.round(percent),
      }),
    );
    this.updater.on('update-cancelled', ({ version = this.lastAvailableVersion }) => {
      log.info('update download cancelled:', version);
      this.downloadToken = undefined;
      this.options.records.setLastCancelledVersion(version);
      this.emitUpdateStatus('available', { version, isCancelled: true });
    });
    this.updater.on('update-downloaded', ({ version = '' }) => this.emitUpdateStatus('downloaded', { version }));
    this.updater.on('error', (error) => this.failCheck(error, 'error:', this.currentSource));
  }

  private async runCheck(source: UpdateSource): Promise<void> {
    try {
      if (this.options.isPackaged) await this.runCheckInner(source);
    } finally {
      this.checksOutstanding -= 1;
      // A listener may have turned off automatic downloads for this check.
      this.restoreAutoDownloadPreference();
    }
  }

  private async runCheckInner(source: UpdateSource): Promise<void> {
    this.currentSource = source;
    this.failureReported = false;
    this.restoreAutoDownloadPreference();
    log.info('update check started:', source);
    this.emitUpdateStatus('checking');
    const { feedUrl, fetchFn = fetch, isBundleDirWritable, records } = this.options;
    try {
      await preflightUpdateMetadata(fetchFn, feedUrl, this.metadataFile);
    } catch (error) {
      return this.fail(error, 'pre-flight error:', source);
    }
    log.info('pre-flight ok');
    if (!(await isBundleDirWritable())) {
      log.warn("the application's folder is not writable, update check skipped");
      return this.emitUpdateStatus('error', { source, reason: 'authorizationDenied' });
    }
    records.clearUpdateFailureRecord();
    await this.askUpdater(source, 'checkForUpdates error:');
  }

  private restoreAutoDownloadPreference(): void {
    this.updater.autoDownload = this.options.getSettings().autoDownload;
  }

  /** A late answer counts as a failure, but a download that it starts is still tracked. */
  private async askUpdater(source: UpdateSource, logLine: string): Promise<void> {
    try {
      await withDeadline(
        CHECK_FOR_UPDATES_TIMEOUT_MS,
        this.updater.checkForUpdates().then((result) => this.follow(result)),
        `checkForUpdates aborted due to timeout after ${CHECK_FOR_UPDATES_TIMEOUT_MS}ms`,
      );
    } catch (error) {
      this.failCheck(error, logLine, source);
    }
  }

  private follow(result: UpdateCheckResult | null): void {
    if (!result) return;
    if (!this.downloadToken || !this.isDownloading()) this.downloadToken = result.cancellationToken;
    if (!result.downloadPromise) return;
    this.downloadPending = true;
    this.downloadTail = result.downloadPromise
      .catch((error: unknown) => {
        if (!isCancellationError(error)) this.failCheck(error, 'download error:', this.currentSource);
      })
      .then(() => {
        this.downloadPending = false;
      });
  }

  /** The same problem can cause several errors in one check, so only the first is reported. */
  private failCheck(error: unknown, logLine: string, source: UpdateSource): void {
    if (this.failureReported) return;
    this.failureReported = true;
    this.fail(error, logLine, source);
  }

  private fail(error: unknown, logLine: string, source: UpdateSource): void {
    reportUpdateFailure(error, logLine);
    this.emitUpdateStatus('error', { source, reason: classifyUpdateError(error) });
  }
}
