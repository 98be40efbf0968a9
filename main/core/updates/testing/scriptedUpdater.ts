// A test double for the shell's updater. A test sets which version is offered and which steps fail.
import { EventEmitter } from 'node:events';
import type { UpdateChannel } from '@/shared/constants/preferences';
import type { UpdateStatus } from '@/shared/types/updates';
import type { CancellationToken, UpdateCheckResult, Updater, UpdaterEvents } from '@/shell/contract';
import type { AutoUpdaterOptions } from '../autoUpdater';
import { UpdateRecords } from '../updateRecords';

class CancellationError extends Error {
  override readonly name = 'CancellationError';
}

export class ScriptedUpdater implements Updater {
  autoDownload = false;
  autoInstallOnAppQuit = false;
  /** The version in the feed; null if it isn't newer than the running one. */
  offered: string | null = null;
  staged: string | null = null;
  isStagedDamaged = false;
  failedInstall: string | null = null;
  /** How many checks were requested and how many downloads were started. */
  readonly asked = { checks: 0, downloads: 0 };
  /** `onCheck` is called before a check answers, `onDownload` in the middle of each download. */
  onCheck: () => Promise<unknown> | void = () => {};
  onDownload: () => Promise<unknown> | void = () => {};
  private readonly events = new EventEmitter();
  private download?: Promise<unknown>;

  on<Name extends keyof UpdaterEvents>(event: Name, listener: (details: UpdaterEvents[Name]) => void) {
    // The prefix is necessary, because Node.js throws an "error" event that has no listener.
    this.events.on(`updater:${event}`, listener);
    return () => void this.events.off(`updater:${event}`, listener);
  }

  once = this.on.bind(this);

  removeAllListeners(): void {
    this.events.removeAllListeners();
  }

  setFeedURL(): void {}

  async checkForUpdates(): Promise<UpdateCheckResult | null> {
    this.asked.checks += 1;
    await this.onCheck();
    const version = this.offered;
    if (version === null) {
      this.raise('update-not-available', undefined);
      return null;
    }
    this.raise('update-available', { version });
    const cancellationToken = this.newToken();
    if (!this.autoDownload) return { cancellationToken };
    return { cancellationToken, downloadPromise: this.downloadUpdate(cancellationToken) };
  }

  downloadUpdate(token: CancellationToken): Promise<unknown> {
    this.download ??= this.fetch(token as ScriptedToken).finally(() => {
      this.download = undefined;
    });
    return this.download;
  }

  quitAndInstall(): void {
    if (this.staged === null || this.isStagedDamaged) throw new Error('No update is ready to install.');
  }

  takeFailedInstall(): string | null {
    const version = this.failedInstall;
    this.failedInstall = null;
    return version;
  }

  private async fetch(token: ScriptedToken): Promise<void> {
    const version = this.offered ?? undefined;
    if (this.staged !== version || this.isStagedDamaged) {
      this.staged = null;
      this.isStagedDamaged = false;
      this.asked.downloads += 1;
      this.raise('download-progress', { percent: 41.6 });
      try {
        await Promise.race([this.onDownload(), token.cancelled]);
      } catch (error) {
        if (error instanceof CancellationError) this.raise('update-cancelled', {});
        else this.raise('error', error as Error);
        throw error;
      }
      this.staged = version ?? null;
    }
    this.raise('update-downloaded', { version });
  }

  private newToken(): ScriptedToken {
    let cancel = () => {};
    const cancelled = new Promise<never>((_resolve, reject) => {
      cancel = () => reject(new CancellationError('cancelled'));
    });
    cancelled.catch(() => {});
    return { cancel, cancelled };
  }

  private raise<Name extends keyof UpdaterEvents>(event: Name, details: UpdaterEvents[Name]): void {
    this.events.emit(`updater:${event}`, details);
  }
}

interface ScriptedToken extends CancellationToken {
  cancelled: Promise<never>;
}

/** A feed that answers immediately, settings that a test can change, and a store for the records of several runs. */
export function updaterOptions() {
  const store = new Map<string, unknown>();
  const settings = { autoDownload: true, channel: 'latest' as UpdateChannel };
  const shown: string[] = [];
  const updater = new ScriptedUpdater();
  const options: AutoUpdaterOptions = {
    updater,
    records: new UpdateRecords({
      get: (key) => store.get(key),
      set: async (key, value) => void (value === undefined ? store.delete(key) : store.set(key, value)),
    }),
    emit: (status) => shown.push(describe(status)),
    getSettings: () => settings,
    isPackaged: true,
    version: '1.3.0',
    feedUrl: 'http://feed.test',
    isBundleDirWritable: async () => true,
    fetchFn: async () => new Response(),
  };
  return { options, updater, store, settings, shown };
}

/** For example "launch: downloading 2.0.0 42%". */
function describe({ source, status, version, downloadProgress, isCancelled, reason }: UpdateStatus): string {
  const progress = downloadProgress === undefined ? undefined : `${downloadProgress}%`;
  return [`${source}:`, status, version, progress, isCancelled && 'cancelled', reason].filter(Boolean).join(' ');
}
