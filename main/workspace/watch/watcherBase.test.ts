import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ChangeReporter } from '@/main/core/watch/changeReporter';
import { WatcherBase } from './watcherBase';

// These tests are about timing, so they control the clock, and nothing on the disk is watched.
let begun: string[];
let ended: string[];

class TestWatcher extends WatcherBase {
  protected override attachSubscriptions(cwd: string): ChangeReporter {
    begun.push(cwd);
    const reporter = new ChangeReporter({ debounceMs: 300, report: () => {} });
    vi.spyOn(reporter, 'dispose').mockImplementation(() => void ended.push(cwd));
    return reporter;
  }
}
let watcher: TestWatcher;

beforeEach(() => {
  vi.useFakeTimers();
  begun = [];
  ended = [];
  watcher = new TestWatcher(() => {});
  watcher.watch('/project');
});
afterEach(() => void vi.useRealTimers());

it('watches a folder once, until a moment after the last `stop`', () => {
  watcher.watch('/project');
  watcher.stop('/project');
  vi.advanceTimersByTime(5000);
  watcher.stop('/project');
  vi.advanceTimersByTime(900);
  watcher.watch('/project');
  vi.advanceTimersByTime(5000);
  expect([begun, ended]).toEqual([['/project'], []]);
  watcher.stop('/project');
  watcher.stop('/project');
  vi.advanceTimersByTime(1000);
  expect(ended).toEqual(['/project']);
});

it('keeps the watches after a reload only if the page requests them again', () => {
  watcher.watch('/project');
  watcher.watch('/other');
  watcher.stopAll();
  watcher.watch('/project');
  vi.advanceTimersByTime(1000);
  expect(ended).toEqual(['/other']);
  watcher.stop('/project');
  vi.advanceTimersByTime(1000);
  expect(ended).toEqual(['/other', '/project']);
});
