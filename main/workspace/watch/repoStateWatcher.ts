// Notifies the page when a repository's branches, its checked-out commit, its index or the last fetch have changed.
import fs from 'node:fs/promises';
import path from 'node:path';
import type { Event } from '@parcel/watcher';
import { createLogger } from '@/main/core/logging';
import { folderExists } from '@/main/core/responsiveFolder';
import { findGitDir } from '../git/askGit';
import { backendForPlatform } from './nativeWatch';
import { type AttachContext, WatcherBase, type WatcherDeps } from './watcherBase';

/**
 * These files say what is checked out, staged and fetched. In git's newer format, "reftable", the last one changes with
 * every branch and commit.
 */
const STATE_FILES = ['HEAD', 'index', 'FETCH_HEAD', 'reftable/tables.list'];

export class RepoStateWatcher extends WatcherBase {
  protected override readonly debounceMs = 200;
  private readonly options = { backend: backendForPlatform(process.platform), reportsShortLived: true };
  /**
   * The events of this folder only say when to look at the files above. The service can miss a change that follows
   * another one at once, as when git renames `index.lock` to `index`. On the other hand, a `git status` also creates and
   * deletes the lock, but changes nothing.
   */
  private readonly gitDirOptions = {
    ...this.options,
    // These folders are most of a repository, and contain none of the files.
    ignore: ['objects', 'logs', 'lfs', 'modules', 'refs', 'worktrees'],
  };

  constructor(deps: WatcherDeps) {
    super(deps, createLogger('repoStateWatcher'));
  }

  protected override async attachSubscriptions(cwd: string, { schedule, subscribeTo }: AttachContext): Promise<void> {
    const found = await findGitDir(cwd);
    if (!found) return this.log.debug({ cwd }, 'no .git dir, not watching');
    const { gitDir, refsDir } = found;
    let known: string | undefined;
    const onGitDir = async () => {
      const current = await readVersions(gitDir);
      if (current !== known) schedule();
      known = current;
    };
    const onRefs = async (events: Event[]) => {
      if (await refsShouldEmit(refsDir, events)) schedule();
    };
    subscribeTo(gitDir, () => void onGitDir(), this.gitDirOptions);
    subscribeTo(path.join(refsDir, 'refs'), (_error, events) => void onRefs(events), this.options);
    // In the newer format, a worktree's own folder doesn't contain the branches.
    const sharedTables = path.join(refsDir, 'reftable');
    if (refsDir !== gitDir && (await folderExists(sharedTables)))
      subscribeTo(sharedTables, () => schedule(), this.options);
  }

  protected override emitEvent(cwd: string): void {
    this.deps.emit({ type: 'repoStateChanged', cwd });
  }
}

/** The result changes whenever one of the state files does. */
async function readVersions(gitDir: string): Promise<string> {
  const version = async (name: string) => {
    const { ino, mtimeMs } = await fs.stat(path.join(gitDir, name));
    return `${ino} ${mtimeMs}`;
  };
  return (await Promise.all(STATE_FILES.map((name) => version(name).catch(() => 'missing')))).join();
}

/** Git sometimes packs branches into one file and deletes their own files. That changes no branch. */
async function refsShouldEmit(refsDir: string, events: Event[]): Promise<boolean> {
  const refName = (file: string) => path.relative(refsDir, file).split(path.sep).join('/');
  const refs = events
    .map(({ type, path: file }) => ({ type, name: refName(file) }))
    .filter(({ name }) => /^refs\/(heads|remotes)(\/|$)/.test(name) && !name.endsWith('.lock'));
  // To delete a branch that is only in the packed file, git creates and deletes its lock here.
  if (refs.length === 0) return events.every(({ path: file }) => file.endsWith('.lock'));
  if (!refs.some(({ type }) => type === 'delete')) return true;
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
