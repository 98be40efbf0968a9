// Reports changes of watched files and folders. An event only says when to look. After a pause, the watches are brought
// up to date, and only then are the changes reported. So whoever reads the files now will also hear of the next change.
import { createLogger } from '@/main/core/logging';
import { PathWatch, type PathWatchOptions } from './pathWatch';

/** A file that changes continuously, such as a server's log, must not delay all other changes. */
const MAX_WAIT_MS = 2000;

const log = createLogger('changeReporter');

interface ReporterDeps {
  debounceMs: number;
  /** Receives the changed paths. Without them, anything may have changed. */
  report(paths?: string[]): unknown;
}

interface SubscribeOptions extends PathWatchOptions {
  /** Reports every change under this path. */
  as?: string;
  /**
   * Whether the path may have changed since it was read last. This is called when the watch has begun, because earlier
   * changes were missed. Without this function, everything is reported then.
   */
  isOutdated?(): boolean | Promise<boolean>;
}

export class ChangeReporter {
  private readonly watches = new Map<string, { watch: PathWatch; everything: string }>();
  /** "." stands for everything. */
  private changes = new Set<string>();
  private since: number | undefined;
  private timer: NodeJS.Timeout | undefined;
  private lastStep: Promise<void> = Promise.resolve();
  private isDisposed = false;

  constructor(private readonly deps: ReporterDeps) {}

  /** Resolves when the watch has begun or failed. Returns undefined if the path is already watched. */
  subscribeTo(path: string, options: SubscribeOptions = {}): Promise<void> | undefined {
    if (this.isDisposed || this.watches.has(path)) return undefined;
    const { as, isOutdated = () => true } = options;
    const everything = as ?? '.';
    const watch = new PathWatch(path, (changed) => this.schedule(changed && (as ?? changed)), options);
    this.watches.set(path, { watch, everything });
    return this.inTurn(async () => {
      await watch.update();
      if (await isOutdated()) this.schedule(everything);
    });
  }

  /** Without a path, something is only reported if a watch has to begin again. */
  schedule(changed?: string): void {
    if (this.isDisposed) return;
    if (changed) this.changes.add(changed);
    this.since ??= performance.now();
    const rest = this.since + MAX_WAIT_MS - performance.now();
    clearTimeout(this.timer);
    const look = () => void this.inTurn(() => this.reportChanges());
    this.timer = setTimeout(look, Math.max(0, Math.min(this.deps.debounceMs, rest)));
  }

  dispose(): void {
    this.isDisposed = true;
    clearTimeout(this.timer);
    for (const { watch } of this.watches.values()) watch.dispose();
  }

  private inTurn(step: () => Promise<unknown>): Promise<void> {
    this.lastStep = this.lastStep.then(step).then(
      () => {},
      (error) => log.warn('report failed', error),
    );
    return this.lastStep;
  }

  private async reportChanges(): Promise<void> {
    const { changes } = this;
    this.changes = new Set();
    this.since = undefined;
    for (const { watch, everything } of this.watches.values()) if (await watch.update()) changes.add(everything);
    if (changes.size === 0 || this.isDisposed) return;
    await this.deps.report(changes.has('.') ? undefined : [...changes]);
  }
}
