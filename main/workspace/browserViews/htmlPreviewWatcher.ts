// Reports when the file of a previewed page is saved or deleted. The file may be directly in the home folder, so only
// its own folder is watched, without subfolders.
import fs from 'node:fs';
import path from 'node:path';
import { isEnoent } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import {
  parseVexelFileUrl,
  resolveContainedPath,
  type ResolveSessionRoot,
} from '@/main/core/schemes/sessionFileScheme';

const log = createLogger('htmlPreviewWatcher');

/** Combines the steps of one save into a single change. */
const DEBOUNCE_MS = 300;

interface Target {
  callbacks: Set<() => void>;
  timer?: NodeJS.Timeout;
}

interface WatchedDir {
  /** Keyed by absolute path. */
  targets: Map<string, Target>;
  /** Undefined while the folder can't be watched. */
  stop?: (() => void) | undefined;
}

export class HtmlPreviewWatcher {
  private readonly dirs = new Map<string, WatchedDir>();

  constructor(private readonly resolveRoot: ResolveSessionRoot) {}

  /**
   * Watches the file that a page was loaded from. Returns a function that ends the watch, or null if the page doesn't
   * come from a session's file.
   */
  async watchPage(url: string, onChange: () => void): Promise<(() => void) | null> {
    const page = parseVexelFileUrl(url);
    if (!page) return null;
    const loadedAt = Date.now();
    try {
      const root = await this.resolveRoot(page.sessionId);
      const file = root ? resolveContainedPath(root, page.relPath) : null;
      if (!file) return null;
      const stop = this.watch(file, onChange);
      void this.checkSince(loadedAt, file);
      return stop;
    } catch (error) {
      log.warn('preview watch install failed', error);
      return null;
    }
  }

  private watch(file: string, onChange: () => void): () => void {
    const dir = path.dirname(file);
    const watched: WatchedDir = this.dirs.get(dir) ?? { targets: new Map() };
    this.dirs.set(dir, watched);
    const target: Target = watched.targets.get(file) ?? { callbacks: new Set() };
    watched.targets.set(file, target);
    target.callbacks.add(onChange);
    watched.stop ??= this.subscribe(dir, watched);
    return () => this.unwatch(file, onChange);
  }

  /** The file may have been saved before its watch began. */
  private async checkSince(loadedAt: number, file: string): Promise<void> {
    const savedAt = (await fs.promises.stat(file).catch(() => undefined))?.mtimeMs ?? 0;
    const target = this.dirs.get(path.dirname(file))?.targets.get(file);
    // A file whose date is in the future would otherwise reload forever.
    if (target && savedAt > loadedAt && savedAt <= Date.now()) this.changed(target);
  }

  disposeAll(): void {
    for (const { targets, stop } of [...this.dirs.values()]) {
      for (const { timer } of targets.values()) clearTimeout(timer);
      stop?.();
    }
    this.dirs.clear();
  }

  private subscribe(dir: string, watched: WatchedDir): (() => void) | undefined {
    const failed = (error: unknown) => log.warn({ dir }, 'preview watch setup failed', error);
    try {
      const watcher = fs.watch(dir, { persistent: false }, (_kind, name) => {
        // If the folder itself is deleted, the event has the folder's name.
        if (name === null || name === path.basename(dir)) return this.restart(dir, watched);
        const target = watched.targets.get(path.join(dir, name));
        if (target) this.changed(target);
      });
      watcher.on('error', (error) => {
        failed(error);
        watcher.close();
        watched.stop = undefined;
      });
      return () => watcher.close();
    } catch (error) {
      // A build may delete its whole folder and create it again.
      if (isEnoent(error)) return this.watch(dir, () => this.restart(dir, watched));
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
    }, DEBOUNCE_MS);
  }

  private unwatch(file: string, onChange: () => void): void {
    const dir = path.dirname(file);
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
