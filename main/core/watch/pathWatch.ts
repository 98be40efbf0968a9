// Watches what a path leads to: a file, or a folder with what is inside it. Links, and files and folders that are moved
// or replaced, need no special treatment, because `update` compares the watched folders with those on the disk.
import fs from 'node:fs';
import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { backoffLadder } from '@/main/core/backoffLadder';
import { hasSystemCode } from '@/main/core/errors';
import { inBatches } from '@/main/core/inBatches';
import { createLogger } from '@/main/core/logging';
import { requireResponsive, unresponsiveDrivesIn } from '@/main/core/responsiveFolder';

const RETRY_BASE_DELAY_MS = 10_000;
const RETRY_MAX_DELAY_MS = 60_000;

/** On Linux, a watch only sees the entries of one folder. */
const SEES_SUBFOLDERS = process.platform !== 'linux';

/**
 * On macOS, the system watches a path and not a folder, so it also sees a folder that takes the place of another one.
 * But each watch wakes this process for every change below its folder.
 */
const WATCHES_PATHS = process.platform === 'darwin';

/** While 16,384 events are waiting for this process, Linux drops all further ones without saying so. */
const MAX_WAITING_EVENTS = 16_000;

/** This many watches begin or end without a pause, which takes a few milliseconds. */
const GROUP_SIZE = 1000;

/** As many as Linux follows. */
const MAX_LINKS = 40;

const log = createLogger('pathWatch');

export interface PathWatchOptions {
  /**
   * Whether to leave out a folder because of its relative path. It must also return true for everything inside such a
   * folder. Without this function, no subfolders are watched.
   */
  isIgnored?(folder: string): boolean;
  /** Absolute paths of further folders to leave out. */
  ignoredFolders?: readonly string[];
}

const running = new Set<PathWatch>();
let eventCount = 0;

/** All events that are waiting arrive before the next immediate. */
function countEvent(this: fs.FSWatcher): void {
  if (eventCount++ === 0) {
    setImmediate(() => {
      if (eventCount >= MAX_WAITING_EVENTS) for (const watch of running) watch.beginAgain();
      eventCount = 0;
    });
  }
  // While other programs write without a pause, there is always one more event, and nothing else could run.
  if (eventCount >= MAX_WAITING_EVENTS) this.close();
}

/**
 * Begins or ends many watches in groups, with a pause for everything else that is waiting. That includes events, because
 * each watch that ends causes another one.
 */
async function inGroups<T>(items: readonly T[], work: (item: T) => void): Promise<void> {
  for (const [index, item] of items.entries()) {
    if (index % GROUP_SIZE === GROUP_SIZE - 1) await nextTurn();
    work(item);
  }
}

export class PathWatch {
  /** By relative path. */
  private readonly folders = new Map<string, fs.FSWatcher>();
  /** Report when another file, folder or link takes the place of one on the way to the path. */
  private readonly steps: fs.FSWatcher[] = [];
  /** What was created, deleted or renamed since the last update. */
  private renamed = new Set<string>();
  private mustBegin = true;
  private target = '';
  private linkCount = 0;
  private ignored: string[] = [];
  private setupFailed = false;
  private readonly rearmLadder = backoffLadder(RETRY_BASE_DELAY_MS, RETRY_MAX_DELAY_MS);
  private rearmTimer: NodeJS.Timeout | undefined;
  private isDisposed = false;

  /** `onEvent` says that `update` has something to do. It receives the relative path of the change, if that is known. */
  constructor(
    private readonly path: string,
    private readonly onEvent: (changed?: string) => void,
    private readonly options: PathWatchOptions = {},
  ) {
    running.add(this);
  }

  /**
   * Brings the watch up to date. No change that happens after this will be missed. Returns true if earlier changes may
   * have been missed, because the watch has only just begun.
   */
  async update(): Promise<boolean> {
    if (this.rearmTimer) return false;
    const { mustBegin, renamed } = this;
    this.mustBegin = false;
    this.renamed = new Set();
    try {
      if (mustBegin) await this.begin();
      else await this.closeReplaced(renamed);
      await this.watchSubfolders(mustBegin ? ['.'] : [...new Set(Array.from(renamed, path.dirname))]);
    } catch (error) {
      if (!this.isDisposed) await this.rearm(error);
      return false;
    }
    if (this.setupFailed) log.info({ dir: this.path }, 'watch recovered');
    this.setupFailed = false;
    this.rearmLadder.reset();
    return mustBegin;
  }

  readonly beginAgain = (): void => {
    this.mustBegin = true;
    this.onEvent();
  };

  dispose(): void {
    this.isDisposed = true;
    running.delete(this);
    clearTimeout(this.rearmTimer);
    void this.close();
  }

  /** Until the next attempt, only the path itself is watched. */
  private async rearm(error: unknown): Promise<void> {
    const retryMs = this.rearmLadder.next();
    log.warn({ dir: this.path, retryMs }, 'watch setup failed', error);
    this.setupFailed = true;
    this.rearmTimer = setTimeout(() => {
      this.rearmTimer = undefined;
      this.beginAgain();
    }, retryMs);
    // The subfolders count towards the user's limit, and other programs may need that.
    await this.closeFolders((folder) => folder !== '.');
  }

  private async begin(): Promise<void> {
    await this.close();
    await requireResponsive(this.path);
    this.linkCount = 0;
    this.target = await this.follow(this.path);
    const { isIgnored, ignoredFolders = [] } = this.options;
    const real = await Promise.all(ignoredFolders.map((folder) => fs.promises.realpath(folder).catch(() => folder)));
    const drives = isIgnored ? await unresponsiveDrivesIn(this.target) : [];
    this.ignored = [...real, ...drives].map((folder) => path.relative(this.target, folder));
    this.watchFolder('.');
  }

  /** Returns where a path leads, and watches each step on the way. */
  private async follow(file: string): Promise<string> {
    const { root, dir, base } = path.parse(file);
    if (file === root) return root;
    const parent = await this.follow(dir);
    const place = path.join(parent, base);
    const isSeen = WATCHES_PATHS && (await fs.promises.lstat(place).catch(() => null))?.isDirectory();
    if (!isSeen) this.watchStep(parent, base);
    const link = this.linkCount < MAX_LINKS && (await fs.promises.readlink(place).catch(() => null));
    if (!link) return place;
    this.linkCount++;
    // This is not `path.resolve`, because a name before ".." may be a link too.
    return this.follow(path.isAbsolute(link) ? link : `${parent}/${link}`);
  }

  private watchStep(folder: string, name: string): void {
    const watcher = this.open(folder, (kind, changed) => {
      if (kind === 'rename' && changed === name) this.beginAgain();
    });
    if (watcher) this.steps.push(watcher);
  }

  /** Another folder may have taken the place of each of these ones, so their watches are outdated. */
  private async closeReplaced(renamed: ReadonlySet<string>): Promise<void> {
    const replaced = new Set([...renamed].filter((name) => this.folders.has(name)));
    if (replaced.size > 0) await this.closeFolders((folder) => isWithin(folder, replaced));
  }

  /** Watches the new folders in these ones, and everything below. */
  private async watchSubfolders(parents: string[]): Promise<void> {
    if (SEES_SUBFOLDERS || !this.options.isIgnored) return;
    while (parents.length > 0) parents = (await inBatches(4, parents, (parent) => this.watchNewIn(parent))).flat();
  }

  private async watchNewIn(parent: string): Promise<string[]> {
    // This folder is ignored, gone, can't be watched, or is so new that it is found in its own parent.
    if (!this.folders.has(parent)) return [];
    const place = path.join(this.target, parent);
    const entries = await fs.promises.readdir(place, { withFileTypes: true }).catch(() => []);
    const newFolders = entries
      .filter((entry) => entry.isDirectory())
      .map((entry) => path.join(parent, entry.name))
      .filter((folder) => !this.folders.has(folder));
    await inGroups(newFolders, (folder) => {
      if (!this.ignores(folder)) this.watchFolder(folder);
    });
    return newFolders;
  }

  private ignores(folder: string): boolean {
    const isInside = (outer: string) => folder === outer || folder.startsWith(outer + path.sep);
    return folder !== '.' && (this.options.isIgnored?.(folder) !== false || this.ignored.some(isInside));
  }

  private watchFolder(folder: string): void {
    const onEvent = (kind: string, name: string | null) => {
      if (name === null) return this.beginAgain();
      const changed = path.join(folder, name);
      if (SEES_SUBFOLDERS && this.ignores(path.dirname(changed))) return;
      if (kind === 'rename') this.renamed.add(changed);
      this.onEvent(changed);
    };
    const isRecursive = SEES_SUBFOLDERS && this.options.isIgnored !== undefined;
    const watcher = this.open(path.join(this.target, folder), onEvent, isRecursive);
    if (watcher) this.folders.set(folder, watcher);
  }

  /** Returns undefined if there is nothing, or nothing that the user may read. */
  private open(place: string, listener: fs.WatchListener<string>, recursive = false): fs.FSWatcher | undefined {
    if (this.isDisposed || this.rearmTimer) return undefined;
    try {
      const watcher = fs.watch(place, { persistent: false, recursive }, listener);
      return watcher.on('change', countEvent).on('error', this.beginAgain);
    } catch (error) {
      // The system lets each user watch only so many folders.
      if (hasSystemCode(error, 'ENOSPC', 'EMFILE')) throw error;
      return undefined;
    }
  }

  private async close(): Promise<void> {
    for (const watcher of this.steps.splice(0)) watcher.close();
    await this.closeFolders(() => true);
  }

  private async closeFolders(isOutdated: (folder: string) => boolean): Promise<void> {
    const outdated = [...this.folders].filter(([folder]) => isOutdated(folder));
    for (const [folder] of outdated) this.folders.delete(folder);
    await inGroups(outdated, ([, watcher]) => watcher.close());
  }
}

const isWithin = (folder: string, outer: ReadonlySet<string>): boolean =>
  folder !== '.' && (outer.has(folder) || isWithin(path.dirname(folder), outer));
