// Notifies the page when the list of installed skills changes, whatever caused the change. The agent creates the folder
// on its first run, and the folder may be deleted and created again.
import fs from 'node:fs/promises';
import path from 'node:path';
import type { Emit } from '@/bridge/events';
import { backoffLadder } from '@/main/core/backoffLadder';
import { isEnoent } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { DebouncedEntryEmitter } from '@/main/workspace/watch/debouncedEntryEmitter';
import { backendForPlatform, type Subscribe, type WatchCallback } from '@/main/workspace/watch/nativeWatch';
import { retrySubscribe, type WatchHandle } from '@/main/workspace/watch/retrySubscribe';
import type { SkillSummary } from '@/shared/types/skills';

const SKILLS_IGNORED = ['**/node_modules/**', '**/.git/**', '**/.DS_Store'];
const DEBOUNCE_MS = 300;
const ROOT_POLL_BASE_MS = 500;
const ROOT_POLL_MAX_MS = 5000;
const ROOT_UNREACHABLE_MSG = 'skills root unreachable, polling until it appears';
const CLEANUP_STUCK_WARN_MS = 10_000;
const CLEANUP_STUCK_MSG = 'skills watcher cleanup still pending';

const log = createLogger('skillsWatcher');

interface SkillsWatcherDeps {
  skillsService: { list(): Promise<SkillSummary[]> };
  post: Emit;
  debounceMs?: number;
  subscribe?: Subscribe;
}

export class SkillsWatcher {
  /** Undefined while the watcher is stopped. */
  private root: string | undefined;
  /** Changes when the watch ends or its folder is deleted. Results that were requested before are then ignored. */
  private generation = 0;
  private handle: WatchHandle | undefined;
  private ended: Promise<void> = Promise.resolve();
  private pollTimer: NodeJS.Timeout | undefined;
  private readonly pollDelays = backoffLadder(ROOT_POLL_BASE_MS, ROOT_POLL_MAX_MS);
  private hasLogged = false;
  private readonly changes: DebouncedEntryEmitter;
  private isScanning = false;
  private isScanWanted = false;
  private lastKey = '';

  constructor(private readonly deps: SkillsWatcherDeps) {
    this.changes = new DebouncedEntryEmitter({
      isLive: () => this.root !== undefined,
      debounceMs: deps.debounceMs ?? DEBOUNCE_MS,
      fire: () => void this.scanInTurn(),
    });
  }

  /** Also reports the skills that already exist. */
  start(root: string): void {
    this.stop();
    this.root = root;
    this.lastKey = '';
    this.pollDelays.reset();
    this.hasLogged = false;
    this.changes.schedule();
    void this.awaitRoot(root);
  }

  stop(): void {
    this.root = undefined;
    this.changes.dispose();
    this.endWatch();
  }

  private endWatch(): void {
    this.generation++;
    clearTimeout(this.pollTimer);
    if (!this.handle) return;
    const stuck = setTimeout(() => {
      if (this.root !== undefined) log.warn({ root: this.root }, CLEANUP_STUCK_MSG);
    }, CLEANUP_STUCK_WARN_MS);
    this.ended = this.handle.dispose().finally(() => clearTimeout(stuck));
    this.handle = undefined;
  }

  /** Starts watching as soon as the folder exists and the previous watch has ended. */
  private async awaitRoot(root: string): Promise<void> {
    const { generation } = this;
    await this.ended;
    const error = await accessError(root);
    if (generation !== this.generation) return;
    if (error === undefined) {
      this.watch(root);
      return;
    }
    // The folder doesn't exist yet for new users, so that is not worth a warning.
    if (!this.hasLogged && isEnoent(error)) log.info({ root }, ROOT_UNREACHABLE_MSG);
    else if (!this.hasLogged) log.warn({ root }, ROOT_UNREACHABLE_MSG, error);
    this.hasLogged = true;
    this.pollTimer = setTimeout(() => void this.awaitRoot(root), this.pollDelays.next());
  }

  private watch(root: string): void {
    const { generation } = this;
    const { subscribe } = this.deps;
    this.hasLogged = false;
    this.pollDelays.reset();
    const receive: WatchCallback = (error, events) => {
      if (generation !== this.generation) return;
      if (error) {
        log.warn({ root }, 'subscription error, going quiet until recovery', error);
        void this.recoverIfGone(root);
      } else if (
        events.some(({ type, path: changed }) => type === 'delete' && path.resolve(changed) === path.resolve(root))
      ) {
        this.recover(root);
      } else {
        this.changes.schedule();
      }
    };
    this.handle = retrySubscribe({
      ...(subscribe && { subscribe }),
      dir: root,
      opts: { backend: backendForPlatform(process.platform), ignore: SKILLS_IGNORED },
      callback: receive,
      warnSetupFail: (error, retryMs) => {
        log.warn({ root, retryMs }, 'watch setup failed', error);
        void this.recoverIfGone(root);
      },
      onRecovered: () => log.info({ root }, 'watch recovered'),
    });
  }

  private async recoverIfGone(root: string): Promise<void> {
    const { generation } = this;
    const error = await accessError(root);
    if (error !== undefined && generation === this.generation) this.recover(root);
  }

  private recover(root: string): void {
    this.endWatch();
    this.changes.schedule();
    void this.awaitRoot(root);
  }

  /** Runs one scan at a time. Changes during a scan lead to one more scan. */
  private async scanInTurn(): Promise<void> {
    this.isScanWanted = true;
    if (this.isScanning) return;
    this.isScanning = true;
    while (this.isScanWanted) {
      this.isScanWanted = false;
      await this.scan();
    }
    this.isScanning = false;
  }

  private async scan(): Promise<void> {
    const { generation } = this;
    try {
      const skills = await this.deps.skillsService.list();
      if (generation !== this.generation) return;
      const key = JSON.stringify(
        skills.map((skill) => [skill.dirName, skill.name, skill.description, skill.updatedAt]),
      );
      if (key === this.lastKey) return;
      this.lastKey = key;
      this.deps.post({ type: 'skillsChanged', skills });
    } catch (error) {
      if (generation === this.generation) log.warn('scan failed', error);
    }
  }
}

/** Resolves to undefined if the folder is accessible. */
const accessError = (root: string): Promise<unknown> =>
  fs.access(root).then(
    () => undefined,
    (error: unknown) => error,
  );
