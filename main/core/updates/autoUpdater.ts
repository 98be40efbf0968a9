// Drives the shell's updater: one check at a time, downloads by hand or by themselves, and every step and failure as a
// status. Which of these the user sees is for `IntervalUpdater` to decide.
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
  /** Read anew for every check, but for the channel, which holds for the run. */
  getSettings(): UpdateSettings;
  /** An unpackaged build never updates itself. */
  isPackaged: boolean;
  /** The running version. */
  version: string;
  feedUrl: string;
  /** Whether this user may replace the application where it lies. */
  isBundleDirWritable(): Promise<boolean>;
  fetchFn?: typeof fetch;
}

export class AutoUpdater {
  private readonly updater: Updater;
  private metadataFile = platformUpdateMetadataFile('latest', process.platform);
  private lastAvailableVersion = '';
  /** Of the update that a download would fetch. */
  private downloadToken?: CancellationToken;
  /** The updater's events do not say what they belong to. */
  private currentSource: UpdateSource = 'launch';
  private checkChain: Promise<unknown> = Promise.resolve();
  private checksOutstanding = 0;
  /** The last download that a check began by itself; it never fails. */
  private downloadTail: Promise<void> = Promise.resolve();
  private downloadPending = false;
  private manualDownload = false;
  private failureReported = false;

  constructor(private readonly options: AutoUpdaterOptions) {
    this.updater = options.updater;
    this.updater.logger = createUpdaterLogger();
  }

  /** Counts from the request on: also a check that waits for another. */
  isCheckInFlight(): boolean {
    return this.checksOutstanding > 0;
  }

  isDownloadPending(): boolean {
    return this.downloadPending;
  }

  /** Settles when the first check has ended. */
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
   * A check waits for the one before it and for what that one downloads, or the events of one would pass for the
   * other's. Settles when this check has ended, not its download.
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
      // A cancelled download has used up its token. Without one of ours, the next could not be cancelled.
      if (!this.downloadToken) await this.askUpdater('manual', 'downloadUpdate re-check error:');
      // With automatic download that question has begun it already.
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

  /** The last exit was to install a newer version, and this start still runs the older one. */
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
      // A listener may have switched it off for this check alone.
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

  /** An answer that comes too late is a failure, but what it begins to download is followed all the same. */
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

  /** One check can fail in several ways that tell of the same trouble: the first counts. */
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
