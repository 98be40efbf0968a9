// Watches a folder tree, retries if the watch can't start, and restarts it if it no longer sees everything.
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

/** New folders usually appear in groups, so wait this long before restarting the watch. */
const RESTART_DELAY_MS = 300;
/**
 * Folders that are created while a watch starts may be missed. If another new folder appears within this time after
 * the start, the watch is restarted, in case it has missed some. Further restarts are delayed by the same time.
 */
const SETTLING_MS = 2000;

interface RetryDeps {
  subscribe?: Subscribe;
  dir: string;
  /** Without an error and events, anything may have changed. */
  callback: WatchCallback;
  opts: WatchOptions;
  warnSetupFail(error: unknown, retryMs: number): void;
  onRecovered?(): void;
}

export interface WatchHandle {
  /** Resolves when the watch has ended. */
  dispose(): Promise<void>;
}

export function retrySubscribe(deps: RetryDeps): WatchHandle {
  const watch = new RetryingWatch(deps);
  watch.begin();
  return watch;
}

/** Differs for a folder that was deleted and created again. Undefined if there is no folder. */
const identityOf = (dir: string): Promise<string | undefined> =>
  fs.stat(dir).then(
    ({ ino, birthtimeMs }) => `${ino} ${birthtimeMs}`,
    () => undefined,
  );

class RetryingWatch implements WatchHandle {
  private readonly delays = backoffLadder(RETRY_BASE_DELAY_MS, RETRY_MAX_DELAY_MS);
  private subscription: Promise<WatchSubscription> | undefined;
  /** Runs until the next attempt or restart. */
  private timer: NodeJS.Timeout | undefined;
  private ended: Promise<void> | undefined;
  private hasFailed = false;
  private wasRestarted = false;
  private readyAt = 0;
  private setupMs = 0;
  /** The identity of the folder when its watch had started. */
  private watched: Promise<string | undefined> | undefined;

  constructor(private readonly deps: RetryDeps) {}

  begin(): void {
    const { subscribe = subscribeToTree, dir, opts } = this.deps;
    const startedAt = performance.now();
    this.timer = undefined;
    const attempt = subscribe(dir, (error, events) => this.receive(attempt, error, events), opts);
    this.subscription = attempt;
    attempt.then(
      () => this.onReady(startedAt),
      (error: unknown) => this.onFailed(error),
    );
  }

  dispose(): Promise<void> {
    clearTimeout(this.timer);
    return (this.ended ??= unsubscribeQuietly(this.subscription));
  }

  private onReady(startedAt: number): void {
    if (this.ended) return;
    this.readyAt = performance.now();
    this.setupMs = this.readyAt - startedAt;
    this.watched = identityOf(this.deps.dir);
    this.delays.reset();
    if (this.hasFailed) this.deps.onRecovered?.();
    this.hasFailed = false;
    // Changes before this point were missed, and the folder may have been read long ago.
    this.deps.callback(null, []);
  }

  private onFailed(error: unknown): void {
    if (this.ended) return;
    // The folder itself may have been deleted.
    if (!this.hasFailed) this.deps.callback(null, []);
    this.hasFailed = true;
    const retryMs = this.delays.next();
    this.timer = setTimeout(() => this.begin(), retryMs);
    // This call may end the watch.
    this.deps.warnSetupFail(error, retryMs);
  }

  private receive(from: Promise<WatchSubscription>, error: Error | null, events: Event[]): void {
    if (this.ended || from !== this.subscription) return;
    this.deps.callback(error, events);
    void this.restartIfIncomplete(error, events);
  }

  private async restartIfIncomplete(error: Error | null, events: Event[]): Promise<void> {
    const isSettling = performance.now() - this.readyAt < SETTLING_MS;
    const isIncomplete = error !== null || (await this.hasMissed(events, isSettling));
    if (!isIncomplete || this.ended || this.timer) return;
    const delayMs = isSettling && this.wasRestarted ? SETTLING_MS : RESTART_DELAY_MS;
    // Restarting the watch of a large tree takes seconds each time, so wait longer for it.
    this.timer = setTimeout(() => void this.restart(), Math.max(delayMs, 2 * this.setupMs));
  }

  private async hasMissed(events: Event[], isSettling: boolean): Promise<boolean> {
    const { dir, opts } = this.deps;
    const hasDeletions = events.some(({ type }) => type === 'delete');
    for (const { type, path: changed } of events) {
      if (this.timer) return false;
      // A folder that is created again is a new one for the system, which doesn't watch it.
      if (type === 'delete' && path.resolve(changed) === path.resolve(dir)) return true;
      // On other systems, new folders are watched automatically.
      if (type === 'delete' || opts.backend !== 'inotify') continue;
      // A folder counts as updated if another one has taken its place, but also if only its date has changed.
      if (type === 'update' && !hasDeletions) continue;
      const entries = await fs.readdir(changed, { withFileTypes: true }).catch(() => null);
      if (entries && (isSettling || entries.some((entry) => entry.isDirectory()))) return true;
    }
    if (!hasDeletions) return false;
    // The service can lose the last event of a deleted tree, which is the one for the folder itself.
    const present = await identityOf(dir);
    return !present || present !== (await this.watched);
  }

  private async restart(): Promise<void> {
    const old = this.subscription;
    this.wasRestarted = true;
    this.subscription = undefined;
    // The service reads the tree again only after all watches of it have ended.
    await unsubscribeQuietly(old);
    if (!this.ended) this.begin();
  }
}
