// Notifies the page when a repository's branches, its checked-out commit, its index or the last fetch have changed.
import fs from 'node:fs/promises';
import path from 'node:path';
import type { Event } from '@parcel/watcher';
import { createLogger } from '@/main/core/logging';
import { findGitDir } from '../git/askGit';
import { backendForPlatform } from './nativeWatch';
import { type AttachContext, WatcherBase, type WatcherDeps } from './watcherBase';

/** These files say what is checked out, staged and fetched. */
const STATE_FILES = ['HEAD', 'index', 'FETCH_HEAD'];

export class RepoStateWatcher extends WatcherBase {
  protected override readonly debounceMs = 200;
  private readonly options = { backend: backendForPlatform(process.platform) };
  /** These folders are most of a repository, and contain none of the files above. */
  private readonly gitDirOptions = {
    ...this.options,
    ignore: ['objects', 'logs', 'lfs', 'modules', 'refs', 'worktrees'],
  };

  constructor(deps: WatcherDeps) {
    super(deps, createLogger('repoStateWatcher'));
  }

  protected override async attachSubscriptions(cwd: string, { schedule, subscribeTo }: AttachContext): Promise<void> {
    const found = await findGitDir(cwd);
    if (!found) return this.log.debug({ cwd }, 'no .git dir, not watching');
    const { gitDir, refsDir } = found;
    const isStateFile = (event: Event) => STATE_FILES.includes(path.relative(gitDir, event.path));
    const onGitDir = (events: Event[]) => {
      if (events.length === 0 || events.some(isStateFile)) schedule();
    };
    const onRefs = async (events: Event[]) => {
      if (await refsShouldEmit(refsDir, events)) schedule();
    };
    subscribeTo(gitDir, (_error, events) => onGitDir(events), this.gitDirOptions);
    subscribeTo(path.join(refsDir, 'refs'), (_error, events) => void onRefs(events), this.options);
  }

  protected override emitEvent(cwd: string): void {
    this.deps.emit({ type: 'repoStateChanged', cwd });
  }
}

/** Git sometimes packs branches into one file and deletes their own files. That changes no branch. */
async function refsShouldEmit(refsDir: string, events: Event[]): Promise<boolean> {
  const refName = (file: string) => path.relative(refsDir, file).split(path.sep).join('/');
  const refs = events
    .map(({ type, path: file }) => ({ type, name: refName(file) }))
    .filter(({ name }) => /^refs\/(heads|remotes)(\/|$)/.test(name) && !name.endsWith('.lock'));
  if (!refs.some(({ type }) => type === 'delete')) return refs.length > 0 || events.length === 0;
  const packed = await readPackedRefNames(refsDir);
  return refs.some(({ type, name }) => type !== 'delete' || !packed?.has(name));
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
