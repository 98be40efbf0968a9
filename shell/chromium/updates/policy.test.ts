// Checks which update statuses the user sees, with a real feed, the shell's updater and the application's policy.
import { appendFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { IntervalUpdater } from '@/main/core/updates/intervalUpdater';
import { updaterOptions } from '@/main/core/updates/testing/scriptedUpdater';
import { type FeedDouble, startFeed } from '@/test/doubles/feed/start';
import { useTempDir } from '@/test/support/tempDir';
import { FileStore } from '../store';
import { createPublisher } from './testing/publisher';
import { ReleaseUpdater } from './updater';

const dir = useTempDir();
let feed: FeedDouble;
let publisher: ReturnType<typeof createPublisher>;
let run: ReturnType<typeof updaterOptions>;
let updater: IntervalUpdater;

beforeEach(async () => {
  // Simulate only the hourly interval; everything else runs in real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const installDir = join(dir(), 'installation');
  mkdirSync(join(installDir, 'versions/1.3.0'), { recursive: true });
  mkdirSync(join(dir(), 'feed'));
  publisher = createPublisher(join(dir(), 'feed'));
  feed = await startFeed(join(dir(), 'feed'), dir());
  run = updaterOptions();
  updater = new IntervalUpdater({
    ...run.options,
    fetchFn: fetch,
    feedUrl: feed.url,
    updater: new ReleaseUpdater({
      settings: { version: run.options.version, publicKey: publisher.publicKey, installDir },
      userDataDir: () => join(dir(), 'data'),
      store: new FileStore(() => join(dir(), 'data/state.json')),
      restart() {},
    }),
  });
});
afterEach(async () => {
  updater.dispose();
  vi.useRealTimers();
  await feed.stop();
});

/** For `expect.poll`: advances the clock by an hour before each try, so that the updater checks the feed again. */
function hourly<T>(look: () => T): () => T {
  return () => {
    vi.advanceTimersByTime(60 * 60 * 1000);
    return look();
  };
}

it('a damaged download is repaired without a notice, and a newer version is shown', async () => {
  publisher.publish('2.0.0');
  void updater.start();
  await expect.poll(() => run.shown).toContain('launch: downloaded 2.0.0');
  run.shown.length = 0;
  appendFileSync(join(dir(), 'data/updates/update.tar.gz'), 'damage');
  const downloads = () => feed.requests().filter((request) => request === 'GET 2.0.0.tar.gz');
  await expect.poll(hourly(downloads)).toHaveLength(2);
  publisher.publish('2.1.0');
  await expect.poll(hourly(() => run.shown)).toContain('periodic: downloaded 2.1.0');
  expect(run.shown[0]).toBe('periodic: available 2.1.0');
});

it('an interrupted download is reported as a network error, and can be tried again', async () => {
  publisher.publish('2.0.0');
  feed.setScript({ '2.0.0.tar.gz': { stopAfter: 50, times: 1 } });
  void updater.start();
  await expect.poll(() => run.shown.at(-1)).toBe('launch: error network');
  await updater.downloadUpdate();
  expect(run.shown.at(-1)).toBe('manual: downloaded 2.0.0');
});
