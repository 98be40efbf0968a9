// A watch that holds: one that cannot begin is tried again, and one that no longer sees everything begins anew.
import fs from 'node:fs/promises';
import path from 'node:path';
import type { Event } from '@parcel/watcher';
import { backoffLadder } from '@/main/core/backoffLadder';
import {
  type Subscribe,
  subscribeToTree,
  unsubscribeQuietly,
  type WatchCallback,
  type WatchOptions,
  type WatchSubscription,
} from './nativeWatch';

const RETRY_BASE_DELAY_MS = 10_000;
const RETRY_MAX_DELAY_MS = 60_000;

/** New folders mostly come in numbers: so long they are waited for before the watch begins anew, */
const RENEWAL_DELAY_MS = 300;
/** and so long while they keep coming. What is made while a watch begins may escape it, and more is a sign of that. */
const SETTLING_MS = 2000;

interface RetryDeps {
  subscribe?: Subscribe;
  dir: string;
  /** No error and no events: anything may have changed. */
  callback: WatchCallback;
  opts: WatchOptions;
  warnSetupFail(error: unknown, retryMs: number): void;
  onRecovered?(): void;
}

export interface WatchHandle {
  /** Settles when the watch has ended. */
  dispose(): Promise<void>;
}

export function retrySubscribe(deps: RetryDeps): WatchHandle {
  const watch = new LastingWatch(deps);
  watch.begin();
  return watch;
}

class LastingWatch implements WatchHandle {
  private readonly delays = backoffLadder(RETRY_BASE_DELAY_MS, RETRY_MAX_DELAY_MS);
  private subscription: Promise<WatchSubscription> | undefined;
  /** Runs until the next attempt, or until the watch begins anew. */
  private timer: NodeJS.Timeout | undefined;
  private ended: Promise<void> | undefined;
  private hasFailed = false;
  private isRenewed = false;
  private begunAt = 0;
  private setupMs = 0;

  constructor(private readonly deps: RetryDeps) {}

  begin(): void {
    const { subscribe = subscribeToTree, dir, opts } = this.deps;
    const startedAt = performance.now();
    this.timer = undefined;
    const attempt = subscribe(dir, (error, events) => this.receive(attempt, error, events), opts);
    this.subscription = attempt;
    attempt.then(
      () => this.onBegun(startedAt),
      (error: unknown) => this.onFailed(error),
    );
  }

  dispose(): Promise<void> {
    clearTimeout(this.timer);
    return (this.ended ??= unsubscribeQuietly(this.subscription));
  }

  private onBegun(startedAt: number): void {
    if (this.ended) return;
    this.begunAt = performance.now();
    this.setupMs = this.begunAt - startedAt;
    this.delays.reset();
    if (this.hasFailed) this.deps.onRecovered?.();
    this.hasFailed = false;
    // Nobody saw what happened before, and the folder may have been read long since.
    this.deps.callback(null, []);
  }

  private onFailed(error: unknown): void {
    if (this.ended) return;
    // The folder itself may have gone.
    if (!this.hasFailed) this.deps.callback(null, []);
    this.hasFailed = true;
    const retryMs = this.delays.next();
    this.timer = setTimeout(() => this.begin(), retryMs);
    // It may end the watch.
    this.deps.warnSetupFail(error, retryMs);
  }

  private receive(from: Promise<WatchSubscription>, error: Error | null, events: Event[]): void {
    if (this.ended || from !== this.subscription) return;
    this.deps.callback(error, events);
    void this.renewIfBlind(error, events);
  }

  private async renewIfBlind(error: Error | null, events: Event[]): Promise<void> {
    const isSettling = performance.now() - this.begunAt < SETTLING_MS;
    const isBlind = error !== null || (await this.hasMissed(events, isSettling));
    if (!isBlind || this.ended || this.timer) return;
    const delayMs = isSettling && this.isRenewed ? SETTLING_MS : RENEWAL_DELAY_MS;
    // A large tree costs seconds of work each time, and waits accordingly.
    this.timer = setTimeout(() => void this.renew(), Math.max(delayMs, 2 * this.setupMs));
  }

  private async hasMissed(events: Event[], isSettling: boolean): Promise<boolean> {
    const { dir, opts } = this.deps;
    for (const { type, path: changed } of events) {
      if (this.timer) return false;
      // Once made again, the folder is another one.
      if (type === 'delete' && path.resolve(changed) === path.resolve(dir)) return true;
      // On other systems the whole tree is watched by itself.
      if (type !== 'create' || opts.backend !== 'inotify') continue;
      const entries = await fs.readdir(changed, { withFileTypes: true }).catch(() => null);
      if (entries && (isSettling || entries.some((entry) => entry.isDirectory()))) return true;
    }
    return false;
  }

  private async renew(): Promise<void> {
    const old = this.subscription;
    this.isRenewed = true;
    this.subscription = undefined;
    // Only when nobody watches the tree any more does the service look at it afresh.
    await unsubscribeQuietly(old);
    if (!this.ended) this.begin();
  }
}
