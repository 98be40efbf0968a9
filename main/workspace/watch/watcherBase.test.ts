import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { useGitRepository } from '@/test/support/gitRepository';
import { FileWatcher } from './fileWatcher';
import { drainPendingUnsubscribes, type Subscribe, unsubscribeQuietly, type WatchCallback } from './nativeWatch';
import { RepoStateWatcher } from './repoStateWatcher';

// How long things take is what is tested here, so the clock and the native watches are the test's own.
const { root, git } = useGitRepository();
const CWD = '/project';
let events: MainEvent[] = [];
/** The running native watches by their folders. */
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

  it('may have changed after it was read and before its watch began', async () => {
    watcher.watch('/other');
    await vi.advanceTimersByTimeAsync(300);
    expect(events).toEqual([{ type: 'filesChanged', cwd: '/other' }]);
  });

  it('is watched once for all, until a while after the last of them stopped', async () => {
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
    expect([watcher.isWatched(CWD), native.size]).toEqual([false, 0]);
  });

  it('passes from a page that is gone to the next one, or ends', async () => {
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

  it('tells of a burst once, and every two seconds of what never ends', async () => {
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

  it('begins anew after an error, and then anything may have changed', async () => {
    native.get(CWD)!(new Error('overflow'), []);
    change(CWD, 'a');
    await vi.advanceTimersByTimeAsync(5000);
    expect([subscribed, native.size]).toEqual([2, 1]);
    expect(events).toEqual([{ type: 'filesChanged', cwd: CWD }]);
  });

  it('that is deleted just after it was last needed is missed by nobody', async () => {
    const warn = vi.spyOn(console, 'warn');
    watcher.stop(CWD);
    isBroken = true;
    native.get(CWD)!(null, [{ type: 'delete', path: CWD }]);
    await vi.advanceTimersByTimeAsync(500);
    expect([watcher.isWatched(CWD), warn.mock.calls, vi.getTimerCount()]).toEqual([false, [], 0]);
  });

  it('that cannot be watched is tried again, ever more rarely, until it can or nobody asks', async () => {
    isBroken = true;
    watcher.watch('/full');
    subscribed = 0;
    await vi.advanceTimersByTimeAsync(10_000 + 20_000);
    expect(subscribed).toBe(2);
    // It may be gone.
    expect(events).toEqual([{ type: 'filesChanged', cwd: '/full' }]);
    isBroken = false;
    await vi.advanceTimersByTimeAsync(40_000 + 300);
    expect(events).toHaveLength(2);
    isBroken = true;
    watcher.watch('/fuller');
    await vi.advanceTimersByTimeAsync(0);
    watcher.stop('/fuller');
    expect(watcher.isWatched('/fuller')).toBe(false);
  });
});

it('branches that git only packs have not changed, those that it deletes have', async () => {
  await git('commit', '--allow-empty', '--message=first');
  await git('branch', 'feature/one');
  const heads = path.join(root(), '.git/refs/heads');
  new RepoStateWatcher({ emit, subscribe }).watch(root());
  await expect.poll(() => native.has(heads)).toBe(true);
  await vi.advanceTimersByTimeAsync(300);
  events = [];
  await git('pack-refs', '--all');
  expect(fs.existsSync(path.join(heads, 'main'))).toBe(false);
  const remove = (name: string) => native.get(heads)!(null, [{ type: 'delete', path: path.join(heads, name) }]);
  for (const name of ['main', 'feature/one', 'main.lock']) {
    remove(name);
    // The watcher reads it, too.
    await fs.promises.readFile(path.join(root(), '.git/packed-refs'));
    await vi.advanceTimersByTimeAsync(200);
  }
  remove('gone');
  await expect.poll(() => events.length).toBe(1);
});

it('a watch that does not end holds up the quit for a second at most', async () => {
  void unsubscribeQuietly(Promise.resolve({ unsubscribe: () => new Promise<void>(() => {}) }));
  const drained = vi.fn();
  void drainPendingUnsubscribes(1000).then(drained);
  await vi.advanceTimersByTimeAsync(999);
  expect(drained).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(drained).toHaveBeenCalled();
});
