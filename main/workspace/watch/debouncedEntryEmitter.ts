// Combines a burst of changes into one notification, which is sent when the burst ends, or at regular intervals during
// a long one.

/** A file that changes continuously, such as a server's log, must not delay all other changes. */
const MAX_WAIT_MS = 2000;

interface EmitterDeps {
  isLive(): boolean;
  debounceMs: number;
  /** Without items, anything may have changed. */
  fire(items?: string[]): void;
}

export class DebouncedEntryEmitter {
  private items = new Set<string>();
  private isUnmapped = false;
  private since: number | undefined;
  private timer: NodeJS.Timeout | undefined;

  constructor(private readonly deps: EmitterDeps) {}

  /** If `items` is missing, something unknown has changed. */
  schedule(items?: readonly string[]): void {
    const { isLive, debounceMs } = this.deps;
    if (!isLive()) return;
    if (items) for (const item of items) this.items.add(item);
    else this.isUnmapped = true;
    this.since ??= performance.now();
    const rest = this.since + MAX_WAIT_MS - performance.now();
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.fire(), Math.max(0, Math.min(debounceMs, rest)));
  }

  dispose(): void {
    clearTimeout(this.timer);
    this.items = new Set();
    this.isUnmapped = false;
    this.since = undefined;
  }

  private fire(): void {
    const items = this.isUnmapped ? undefined : [...this.items];
    this.dispose();
    this.deps.fire(items);
  }
}
