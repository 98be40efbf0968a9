// Takes the changes of a burst together and tells of them once: when it is over, or every so often while it lasts.

/** What changes without pause, like a server's log, must not hold back all other changes. */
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

  /** Without items: something changed, and nobody knows what. */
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
