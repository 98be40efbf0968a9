// Watches single files, and folders without their subfolders. `nativeWatch.ts` only watches whole trees, which would be
// too much for a file in the home folder.
import fs from 'node:fs';
import path from 'node:path';
import { isEnoent } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';

const log = createLogger('shallowWatcher');

interface Target {
  callbacks: Set<() => void>;
  timer?: NodeJS.Timeout;
}

interface WatchedDir {
  /** Keyed by absolute path. The folder itself stands for all its entries. */
  targets: Map<string, Target>;
  /** Undefined while the folder can't be watched. */
  stop?: (() => void) | undefined;
}

export class ShallowWatcher {
  private readonly dirs = new Map<string, WatchedDir>();

  /** Combines the steps of one save into a single change, which is reported after a pause of this length. */
  constructor(private readonly debounceMs: number) {}

  /**
   * Reports when the file is created, changed or deleted, also if that happened after the time `since`. Returns a
   * function that ends the watch.
   */
  watchFile(file: string, onChange: () => void, since = Infinity): () => void {
    return this.watch(path.dirname(file), file, onChange, since);
  }

  /** Does the same for all entries of a folder. */
  watchFolder(dir: string, onChange: () => void, since = Infinity): () => void {
    return this.watch(dir, dir, onChange, since);
  }

  private watch(dir: string, file: string, onChange: () => void, since: number): () => void {
    const watched: WatchedDir = this.dirs.get(dir) ?? { targets: new Map() };
    this.dirs.set(dir, watched);
    const target: Target = watched.targets.get(file) ?? { callbacks: new Set() };
    watched.targets.set(file, target);
    target.callbacks.add(onChange);
    watched.stop ??= this.subscribe(dir, watched);
    if (since < Infinity) void this.checkSince(since, file, target);
    return () => this.unwatch(dir, file, onChange);
  }

  private async checkSince(since: number, file: string, target: Target): Promise<void> {
    const savedAt = (await fs.promises.stat(file).catch(() => undefined))?.mtimeMs ?? 0;
    // A file whose date is in the future would otherwise be reported again and again.
    if (target.callbacks.size > 0 && savedAt > since && savedAt <= Date.now()) this.changed(target);
  }

  disposeAll(): void {
    for (const { targets, stop } of [...this.dirs.values()]) {
      for (const { timer } of targets.values()) clearTimeout(timer);
      stop?.();
    }
    this.dirs.clear();
  }

  private subscribe(dir: string, watched: WatchedDir): (() => void) | undefined {
    const failed = (error: unknown) => log.warn({ dir }, 'watch setup failed', error);
    try {
      const watcher = fs.watch(dir, { persistent: false }, (_kind, name) => {
        // If the folder itself is deleted, the event has the folder's name.
        if (name === null || name === path.basename(dir)) return this.restart(dir, watched);
        for (const changed of [path.join(dir, name), dir]) {
          const target = watched.targets.get(changed);
          if (target) this.changed(target);
        }
      });
      watcher.on('error', (error) => {
        failed(error);
        watcher.close();
        watched.stop = undefined;
      });
      return () => watcher.close();
    } catch (error) {
      // A build may delete its whole folder and create it again.
      if (isEnoent(error)) return this.watchFile(dir, () => this.restart(dir, watched));
      failed(error);
      return undefined;
    }
  }

  /** The folder itself was deleted or created, together with all its files. */
  private restart(dir: string, watched: WatchedDir): void {
    watched.stop?.();
    watched.stop = this.subscribe(dir, watched);
    for (const target of watched.targets.values()) this.changed(target);
  }

  private changed(target: Target): void {
    clearTimeout(target.timer);
    target.timer = setTimeout(() => {
      for (const callback of [...target.callbacks]) callback();
    }, this.debounceMs);
  }

  private unwatch(dir: string, file: string, onChange: () => void): void {
    const watched = this.dirs.get(dir);
    const target = watched?.targets.get(file);
    if (!watched || !target) return;
    target.callbacks.delete(onChange);
    if (target.callbacks.size > 0) return;
    clearTimeout(target.timer);
    watched.targets.delete(file);
    if (watched.targets.size > 0) return;
    this.dirs.delete(dir);
    watched.stop?.();
  }
}
