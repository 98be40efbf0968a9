import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { useGitRepository } from '@/test/support/gitRepository';
import { FileWatcher } from './fileWatcher';
import { drainPendingUnsubscribes, type Subscribe, unsubscribeQuietly, type WatchCallback } from './nativeWatch';
import { RepoStateWatcher } from './repoStateWatcher';

// These tests are about timing, so they control the clock and the native watches.
const { root, git } = useGitRepository();
const CWD = '/project';
let events: MainEvent[] = [];
/** The running native watches, by folder. */
let native: Map<string, WatchCallback>;
let subscribed = 0;
let isBroken = false;
const emit = (event: MainEvent) => void events.push(event);

const subscribe: Subscribe = async (dir, callback) => {
  subscribed++;
  if (isBroken) throw new Error('no space left');
  native.set(dir, callback);
  return { unsubscribe: async () => void native.delete(dir) };
};

const change = (dir: string, ...names: string[]) =>
  native.get(dir)!(
    null,
    names.map((name) => ({ type: 'update', path: path.join(dir, name) })),
  );

beforeEach(() => {
  vi.useFakeTimers();
  events = [];
  native = new Map();
  subscribed = 0;
  isBroken = false;
});
afterEach(() => void vi.useRealTimers());

describe('a watched folder', () => {
  let watcher: FileWatcher;
  beforeEach(async () => {
    watcher = new FileWatcher({ emit, subscribe });
    watcher.watch(CWD);
    await vi.advanceTimersByTimeAsync(300);
    events = [];
  });

  it('is reported as changed once its watch has started, because earlier changes were missed', async () => {
    watcher.watch('/other');
    await vi.advanceTimersByTimeAsync(300);
    expect(events).toEqual([{ type: 'filesChanged', cwd: '/other' }]);
  });

  it('has a single native watch, which ends a moment after the last `stop`', async () => {
    watcher.watch(CWD);
    watcher.stop(CWD);
    await vi.advanceTimersByTimeAsync(5000);
    watcher.stop(CWD);
    await vi.advanceTimersByTimeAsync(900);
    watcher.watch(CWD);
    await vi.advanceTimersByTimeAsync(5000);
    expect([subscribed, native.size]).toEqual([1, 1]);
    watcher.stop(CWD);
    watcher.stop(CWD);
    await vi.advanceTimersByTimeAsync(1000);
    expect(native.size).toBe(0);
  });

  it('stays watched after a reload only if the page requests it again', async () => {
    watcher.watch(CWD);
    watcher.watch('/other');
    watcher.stopAll();
    watcher.watch(CWD);
    await vi.advanceTimersByTimeAsync(1000);
    expect([...native.keys()]).toEqual([CWD]);
    watcher.stop(CWD);
    await vi.advanceTimersByTimeAsync(1000);
    expect(native.size).toBe(0);
  });

  it('reports a burst once, and endless changes every two seconds', async () => {
    change(CWD, 'a', 'b');
    await vi.advanceTimersByTimeAsync(200);
    change(CWD, 'b', '');
    await vi.advanceTimersByTimeAsync(300);
    expect(events).toEqual([{ type: 'filesChanged', cwd: CWD, paths: ['a', 'b', ''] }]);
    for (let time = 0; time < 4500; time += 100) {
      change(CWD, 'server.log');
      await vi.advanceTimersByTimeAsync(100);
    }
    expect(events).toHaveLength(3);
  });

  it('is watched again after an error, and reports that anything may have changed', async () => {
    native.get(CWD)!(new Error('overflow'), []);
    change(CWD, 'a');
    await vi.advanceTimersByTimeAsync(5000);
    expect([subscribed, native.size]).toEqual([2, 1]);
    expect(events).toEqual([{ type: 'filesChanged', cwd: CWD }]);
  });

  it('is watched again if a folder in it was replaced, because the new one contains unwatched folders', async () => {
    watcher.watch(root());
    await vi.advanceTimersByTimeAsync(5000);
    subscribed = 0;
    native.get(root())!(null, [
      { type: 'update', path: path.join(root(), '.git') },
      { type: 'delete', path: path.join(root(), 'next') },
    ]);
    await expect.poll(() => vi.advanceTimersByTimeAsync(300).then(() => subscribed)).toBe(1);
  });

  it('causes no warning if it is deleted right after the last `stop`', async () => {
    const warn = vi.spyOn(console, 'warn');
    watcher.stop(CWD);
    isBroken = true;
    native.get(CWD)!(null, [{ type: 'delete', path: CWD }]);
    await vi.advanceTimersByTimeAsync(500);
    expect([native.size, warn.mock.calls, vi.getTimerCount()]).toEqual([0, [], 0]);
  });

  it('is retried with growing delays if it cannot be watched, until it can be or nobody needs it', async () => {
    isBroken = true;
    watcher.watch('/full');
    subscribed = 0;
    await vi.advanceTimersByTimeAsync(10_000 + 20_000);
    expect(subscribed).toBe(2);
    // The folder may have been deleted.
    expect(events).toEqual([{ type: 'filesChanged', cwd: '/full' }]);
    isBroken = false;
    await vi.advanceTimersByTimeAsync(40_000 + 300);
    expect(events).toHaveLength(2);
    isBroken = true;
    watcher.watch('/fuller');
    await vi.advanceTimersByTimeAsync(0);
    watcher.stop('/fuller');
    subscribed = 0;
    await vi.advanceTimersByTimeAsync(600_000);
    expect(subscribed).toBe(0);
  });
});

it('reports a deleted branch, but not one that git has only packed', async () => {
  await git('commit', '--allow-empty', '--message=first');
  await git('branch', 'feature/one');
  const refs = path.join(root(), '.git/refs');
  const heads = path.join(refs, 'heads');
  new RepoStateWatcher({ emit, subscribe }).watch(root());
  await expect.poll(() => native.has(refs)).toBe(true);
  await vi.advanceTimersByTimeAsync(300);
  events = [];
  await git('pack-refs', '--all');
  expect(fs.existsSync(path.join(heads, 'main'))).toBe(false);
  const remove = (name: string) => native.get(refs)!(null, [{ type: 'delete', path: path.join(heads, name) }]);
  for (const name of ['main', 'feature/one']) {
    remove(name);
    // The watcher reads this file too.
    await fs.promises.readFile(path.join(root(), '.git/packed-refs'));
    await vi.advanceTimersByTimeAsync(200);
  }
  remove('gone');
  await expect.poll(() => events.length).toBe(1);
  // Git only locks a packed branch to delete it.
  remove('feature/one.lock');
  await expect.poll(() => events.length).toBe(2);
});

/** The returned function waits until the watcher has read all files, and counts the events since its last call. */
function countReports() {
  const reads = vi.spyOn(fs.promises, 'stat').mock.results;
  return async () => {
    await Promise.allSettled(reads.map(({ value }) => value));
    await vi.advanceTimersByTimeAsync(200);
    return events.splice(0).length;
  };
}

it('reports `git add` even if the service does not name the index, but no change that only touches other files', async () => {
  const gitDir = path.join(root(), '.git');
  const reported = countReports();
  new RepoStateWatcher({ emit, subscribe }).watch(root());
  await expect.poll(() => native.has(path.join(gitDir, 'refs'))).toBe(true);
  await reported();
  change(gitDir);
  expect(await reported()).toBe(0);
  fs.writeFileSync(path.join(root(), 'a.txt'), 'new');
  await git('add', '--all');
  change(gitDir);
  expect(await reported()).toBe(1);
});

it("reports branches that git stores in its newer format, which aren't in a worktree's own folder", async () => {
  const worktree = path.join(root(), 'worktree');
  await git('commit', '--allow-empty', '--message=first');
  await git('worktree', 'add', worktree);
  const tables = path.join(root(), '.git/reftable');
  fs.mkdirSync(tables, { recursive: true });
  const reported = countReports();
  new RepoStateWatcher({ emit, subscribe }).watch(worktree);
  await expect.poll(() => native.has(tables)).toBe(true);
  await reported();
  change(tables, 'tables.list');
  expect(await reported()).toBe(1);
});

it('waits at most a second on exit for a watch that does not end', async () => {
  void unsubscribeQuietly(Promise.resolve({ unsubscribe: () => new Promise<void>(() => {}) }));
  const drained = vi.fn();
  void drainPendingUnsubscribes(1000).then(drained);
  await vi.advanceTimersByTimeAsync(999);
  expect(drained).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(drained).toHaveBeenCalled();
});
