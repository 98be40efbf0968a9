// Notifies the page when a repository's branches, its checked-out commit or the last fetch have changed.
import fs from 'node:fs/promises';
import path from 'node:path';
import type { Event } from '@parcel/watcher';
import { createLogger } from '@/main/core/logging';
import { findGitDir } from '../git/askGit';
import { backendForPlatform } from './nativeWatch';
import { type AttachContext, WatcherBase, type WatcherDeps } from './watcherBase';

export class RepoStateWatcher extends WatcherBase {
  protected override readonly debounceMs = 200;
  private readonly options = { backend: backendForPlatform(process.platform) };
  /** These folders are most of a repository, and say nothing about its branches. */
  private readonly gitDirOptions = { ...this.options, ignore: ['objects', 'logs', 'lfs', 'modules'] };

  constructor(deps: WatcherDeps) {
    super(deps, createLogger('repoStateWatcher'));
  }

  protected override async attachSubscriptions(cwd: string, context: AttachContext): Promise<void> {
    const found = await findGitDir(cwd);
    if (!found) return this.log.debug({ cwd }, 'no .git dir, not watching');
    const { gitDir, refsDir } = found;
    const onGitDir = (events: Event[]) => {
      const changed = new Set(events.map((event) => path.relative(gitDir, path.resolve(gitDir, event.path))));
      if (events.length === 0 || changed.has('HEAD') || changed.has('FETCH_HEAD')) context.schedule();
      // The first fetch creates this folder.
      if (changed.has('FETCH_HEAD')) void this.watchRefsDir(refsDir, 'refs/remotes', context);
    };
    context.subscribeTo(gitDir, (_error, events) => onGitDir(events), this.gitDirOptions);
    await this.watchRefsDir(refsDir, 'refs/heads', context);
    await this.watchRefsDir(refsDir, 'refs/remotes', context);
  }

  protected override emitEvent(cwd: string): void {
    this.deps.emit({ type: 'repoStateChanged', cwd });
  }

  private async watchRefsDir(refsDir: string, name: string, { schedule, subscribeTo }: AttachContext): Promise<void> {
    const dir = path.join(refsDir, name);
    const stats = await fs.stat(dir).catch(() => undefined);
    if (!stats?.isDirectory()) return this.log.debug({ dir }, 'refs dir missing, skipping');
    const onRefs = async (events: Event[]) => {
      if (await refsShouldEmit(refsDir, dir, events)) schedule();
    };
    subscribeTo(dir, (_error, events) => void onRefs(events), this.options);
  }
}

/** Git sometimes packs branches into one file and deletes their own files. That changes no branch. */
async function refsShouldEmit(refsDir: string, watchedDir: string, events: Event[]): Promise<boolean> {
  const refs = events.filter((event) => !event.path.endsWith('.lock'));
  if (!refs.some(({ type }) => type === 'delete')) return refs.length > 0 || events.length === 0;
  const packed = await readPackedRefNames(refsDir);
  const refName = (file: string) => path.relative(refsDir, path.resolve(watchedDir, file)).split(path.sep).join('/');
  return refs.some(({ type, path: file }) => type !== 'delete' || !packed?.has(refName(file)));
}

/** Returns the full names of the packed branches, or undefined if there are none. */
async function readPackedRefNames(refsDir: string): Promise<Set<string> | undefined> {
  try {
    const lines = (await fs.readFile(path.join(refsDir, 'packed-refs'), 'utf8')).split('\n');
    return new Set(lines.flatMap((line) => line.trim().split(/\s+/)[1] ?? []));
  } catch {
    return undefined;
  }
}
