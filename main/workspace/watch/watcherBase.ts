// The base class of the watchers of files and repositories. It counts the callers that watch each folder. An unused
// watch is kept for a moment in case it is needed again, because starting one can take seconds.
import type { Emit } from '@/bridge/events';
import type { ChangeReporter } from '@/main/core/watch/changeReporter';

const WATCH_GRACE_MS = 1000;

interface WatchEntry {
  refCount: number;
  reporter: ChangeReporter;
  graceTimer?: NodeJS.Timeout;
}

export abstract class WatcherBase {
  private readonly entries = new Map<string, WatchEntry>();

  constructor(protected readonly emit: Emit) {}

  protected abstract attachSubscriptions(cwd: string): ChangeReporter;

  /** Each call needs a matching `stop`. */
  watch(cwd: string): void {
    if (!cwd) return;
    const entry = this.entries.get(cwd) ?? { refCount: 0, reporter: this.attachSubscriptions(cwd) };
    this.entries.set(cwd, entry);
    entry.refCount++;
    clearTimeout(entry.graceTimer);
  }

  stop(cwd: string): void {
    const entry = this.entries.get(cwd);
    if (!entry || entry.refCount === 0 || --entry.refCount > 0) return;
    entry.graceTimer = setTimeout(() => this.end(cwd, entry), WATCH_GRACE_MS);
  }

  /**
   * Call this when the page was closed or reloaded without calling `stop`. A reloaded page can take over the watches.
   */
  stopAll(): void {
    for (const [cwd, entry] of this.entries) {
      entry.refCount = Math.min(entry.refCount, 1);
      this.stop(cwd);
    }
  }

  disposeAll(): void {
    for (const [cwd, entry] of this.entries) this.end(cwd, entry);
  }

  protected reporterOf(cwd: string): ChangeReporter | undefined {
    return this.entries.get(cwd)?.reporter;
  }

  private end(cwd: string, { reporter, graceTimer }: WatchEntry): void {
    clearTimeout(graceTimer);
    reporter.dispose();
    this.entries.delete(cwd);
  }
}
