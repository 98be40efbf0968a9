// Tells the page when a repository's branches, its checked-out commit or what was fetched have changed.
import fs from 'node:fs';
import path from 'node:path';
import type { Event } from '@parcel/watcher';
import { createLogger } from '@/main/core/logging';
import { readPackedRefNames, resolveGitDir } from './gitDir';
import { backendForPlatform } from './nativeWatch';
import { type AttachContext, WatcherBase, type WatcherDeps } from './watcherBase';

export class RepoStateWatcher extends WatcherBase {
  protected override readonly debounceMs = 200;
  private readonly options = { backend: backendForPlatform(process.platform) };
  /** The bulk of a repository says nothing of its branches. */
  private readonly gitDirOptions = { ...this.options, ignore: ['objects', 'logs', 'lfs', 'modules'] };

  constructor(deps: WatcherDeps) {
    super(deps, createLogger('repoStateWatcher'));
  }

  protected override attachSubscriptions(cwd: string, context: AttachContext): void {
    const found = resolveGitDir(cwd);
    if (!found) return this.log.debug({ cwd }, 'no .git dir, not watching');
    const { gitDir, refsDir } = found;
    const onGitDir = (events: Event[]) => {
      const changed = new Set(events.map((event) => path.relative(gitDir, path.resolve(gitDir, event.path))));
      if (events.length === 0 || changed.has('HEAD') || changed.has('FETCH_HEAD')) context.schedule();
      // The first fetch brings this folder.
      if (changed.has('FETCH_HEAD')) this.watchRefsDir(refsDir, 'refs/remotes', context);
    };
    context.subscribeTo(gitDir, (_error, events) => onGitDir(events), this.gitDirOptions);
    this.watchRefsDir(refsDir, 'refs/heads', context);
    this.watchRefsDir(refsDir, 'refs/remotes', context);
  }

  protected override emitEvent(cwd: string): void {
    this.deps.emit({ type: 'repoStateChanged', cwd });
  }

  private watchRefsDir(refsDir: string, name: string, { schedule, subscribeTo }: AttachContext): void {
    const dir = path.join(refsDir, name);
    if (!fs.statSync(dir, { throwIfNoEntry: false })?.isDirectory())
      return this.log.debug({ dir }, 'refs dir missing, skipping');
    const onRefs = (events: Event[]) => {
      if (refsShouldEmit(refsDir, dir, events)) schedule();
    };
    subscribeTo(dir, (_error, events) => onRefs(events), this.options);
  }
}

/** Git packs branches into one file at times and deletes their own files, which changes none of them. */
function refsShouldEmit(refsDir: string, watchedDir: string, events: Event[]): boolean {
  const refs = events.filter((event) => !event.path.endsWith('.lock'));
  if (!refs.some(({ type }) => type === 'delete')) return refs.length > 0 || events.length === 0;
  const packed = readPackedRefNames(refsDir);
  const refName = (file: string) => path.relative(refsDir, path.resolve(watchedDir, file)).split(path.sep).join('/');
  return refs.some(({ type, path: file }) => type !== 'delete' || !packed?.has(refName(file)));
}
