// The base class of the watchers of files and repositories. It counts the callers that watch each folder, and shares
// native watches between folders that need the same one. An unused watch is kept for a moment in case it is needed
// again, because starting one can take seconds.
import type { Emit } from '@/bridge/events';
import type { createLogger } from '@/main/core/logging';
import { DebouncedEntryEmitter } from './debouncedEntryEmitter';
import type { Subscribe, WatchCallback, WatchOptions } from './nativeWatch';
import { retrySubscribe, type WatchHandle } from './retrySubscribe';

const WATCH_GRACE_MS = 1000;

type Logger = ReturnType<typeof createLogger>;

interface SharedStream {
  refCount: number;
  callbacks: Set<WatchCallback>;
  handle: WatchHandle;
  setupFailed: boolean;
}

interface WatchEntry {
  cwd: string;
  refCount: number;
  emitter: DebouncedEntryEmitter;
  context: AttachContext;
  /** A native watch reported an error and has not recovered since. */
  errored: boolean;
  releases: (() => void)[];
  disposed: boolean;
  graceTimer?: NodeJS.Timeout | undefined;
  keys: Set<string>;
}

export interface AttachContext {
  /** Without paths, anything may have changed. */
  schedule(paths?: readonly string[]): void;
  subscribeTo(dir: string, callback: WatchCallback, options: WatchOptions): void;
}

export interface WatcherDeps {
  emit: Emit;
  subscribe?: Subscribe;
}

export abstract class WatcherBase {
  protected abstract readonly debounceMs: number;
  private readonly entries = new Map<string, WatchEntry>();
  private readonly streams = new Map<string, SharedStream>();

  constructor(
    protected readonly deps: WatcherDeps,
    protected readonly log: Logger,
  ) {}

  /** Must not reject. */
  protected abstract attachSubscriptions(cwd: string, context: AttachContext): void | Promise<void>;
  protected abstract emitEvent(cwd: string, paths?: string[]): void;

  /** Each call needs a matching `stop`. */
  watch(cwd: string): void {
    if (!cwd) return;
    const known = this.entries.get(cwd);
    if (known) {
      known.refCount++;
      if (known.graceTimer) this.log.debug({ cwd }, 'watch grace cancelled by re-watch');
      clearTimeout(known.graceTimer);
      known.graceTimer = undefined;
      return;
    }
    const emitter = new DebouncedEntryEmitter({
      isLive: () => this.entries.get(cwd) === entry,
      debounceMs: this.debounceMs,
      fire: (paths) => this.emitEvent(cwd, paths?.length ? paths : undefined),
    });
    const entry: WatchEntry = {
      cwd,
      refCount: 1,
      emitter,
      context: {
        schedule: (paths) => emitter.schedule(paths),
        subscribeTo: (dir, callback, options) => this.registerSubscription(entry, dir, callback, options),
      },
      errored: false,
      releases: [],
      disposed: false,
      keys: new Set(),
    };
    this.entries.set(cwd, entry);
    this.log.debug({ cwd }, 'watch start');
    void this.attachSubscriptions(cwd, entry.context);
  }

  /** Call this when there may be more to watch than before, such as a new repository inside another one. */
  lookAgain(cwd: string): void {
    const entry = this.entries.get(cwd);
    if (entry) void this.attachSubscriptions(cwd, entry.context);
  }

  /**
   * Adds something to the watch of a folder, unless the folder isn't watched or already has this key. `begin` returns a
   * function that is called when the watch ends.
   */
  protected attach(cwd: string, key: string, begin: (context: AttachContext) => () => void): void {
    const entry = this.entries.get(cwd);
    if (!entry || entry.keys.has(key)) return;
    entry.keys.add(key);
    entry.releases.push(begin(entry.context));
  }

  stop(cwd: string): void {
    const entry = this.entries.get(cwd);
    if (!entry || entry.refCount === 0 || --entry.refCount > 0) return;
    if ([...entry.keys].some((key) => this.streams.get(key)?.setupFailed)) return this.teardown(entry);
    this.log.debug({ cwd }, 'watch stop, grace started');
    entry.graceTimer = setTimeout(() => this.teardown(entry), WATCH_GRACE_MS);
  }

  /**
   * Call this when the page was closed or reloaded without calling `stop`. A reloaded page can take over the watches.
   */
  stopAll(): void {
    for (const entry of [...this.entries.values()]) {
      entry.refCount = Math.min(entry.refCount, 1);
      this.stop(entry.cwd);
    }
  }

  disposeAll(): void {
    this.log.debug('dispose all watchers');
    for (const entry of [...this.entries.values()]) this.teardown(entry);
  }

  private teardown(entry: WatchEntry): void {
    entry.disposed = true;
    clearTimeout(entry.graceTimer);
    entry.emitter.dispose();
    for (const release of entry.releases) release();
    this.entries.delete(entry.cwd);
    this.log.debug({ cwd: entry.cwd }, 'watch stop, disposing');
  }

  private registerSubscription(entry: WatchEntry, dir: string, callback: WatchCallback, options: WatchOptions): void {
    if (entry.disposed) return this.log.debug({ dir }, 'subscribe after dispose, ignored');
    const key = `${dir}\0${JSON.stringify(options)}`;
    if (entry.keys.has(key)) return;
    const receive: WatchCallback = (error, events) => {
      if (entry.disposed) return;
      if (error) {
        if (events.length === 0) callback(null, []);
        if (!entry.errored) this.log.warn({ dir }, 'subscription error, going quiet until recovery', error);
        entry.errored = true;
        return;
      }
      if (entry.errored) this.log.info({ dir }, 'subscription recovered');
      entry.errored = false;
      callback(null, events);
    };
    const stream = this.streams.get(key) ?? this.startStream(key, dir, options);
    stream.refCount++;
    stream.callbacks.add(receive);
    entry.keys.add(key);
    entry.releases.push(() => {
      stream.callbacks.delete(receive);
      if (--stream.refCount > 0) return;
      this.streams.delete(key);
      this.log.debug({ dir }, 'shared stream dispose');
      void stream.handle.dispose();
    });
  }

  private startStream(key: string, dir: string, opts: WatchOptions): SharedStream {
    const callbacks = new Set<WatchCallback>();
    const { subscribe } = this.deps;
    const handle = retrySubscribe({
      ...(subscribe && { subscribe }),
      dir,
      opts,
      callback: (error, events) => callbacks.forEach((callback) => callback(error, events)),
      warnSetupFail: (error, retryMs) => {
        stream.setupFailed = true;
        // The folder may have been deleted, so stop watching it if nothing shows it any more.
        for (const entry of this.entries.values())
          if (entry.refCount === 0 && entry.keys.has(key)) this.teardown(entry);
        if (stream.refCount > 0) this.log.warn({ dir, retryMs }, 'watch setup failed', error);
      },
      onRecovered: () => {
        stream.setupFailed = false;
        this.log.info({ dir }, 'watch recovered');
      },
    });
    const stream: SharedStream = { refCount: 0, callbacks, handle, setupFailed: false };
    this.streams.set(key, stream);
    this.log.debug({ dir }, 'shared stream start');
    return stream;
  }
}
