import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createPublisher } from '@/shell/chromium/updates/testing/publisher';
import { type FeedDouble, startFeed } from '@/test/doubles/feed/start';
import { useTempDir } from '@/test/support/tempDir';
import { releaseChannels } from './channels';

const dir = useTempDir();
let feed: FeedDouble;
let publisher: ReturnType<typeof createPublisher>;

beforeEach(async () => {
  mkdirSync(join(dir(), 'feed'));
  publisher = createPublisher(join(dir(), 'feed'));
  feed = await startFeed(join(dir(), 'feed'), dir());
});
afterEach(() => feed.stop());

const plan = (channel: 'latest' | 'canary', version: string, { arch = 'x64', updateKey = publisher.publicKey } = {}) =>
  releaseChannels(channel, { feedUrl: feed.url, version, arch, updateKey });

const offer = (channel: 'latest' | 'canary', version: string) =>
  publisher.write(
    JSON.stringify({ version, arch: 'x64', file: 'a.tar.gz', size: 1, sha512: '0'.repeat(128) }),
    channel,
  );

it('offers a release on every channel whose copies are older', async () => {
  expect(await plan('latest', '1.0.0')).toEqual(['latest', 'canary']);
  publisher.write('<title>Page not found</title>');
  expect(await plan('latest', '1.0.0')).toEqual(['latest', 'canary']);
  offer('latest', '1.0.0');
  offer('canary', '2.0.0-beta.1');
  expect(await plan('latest', '1.0.1')).toEqual(['latest']);
  expect(await plan('latest', '2.0.0')).toEqual(['latest', 'canary']);
  expect(await plan('canary', '2.0.0-beta.2')).toEqual(['canary']);
});

it('refuses a release that installed copies would ignore', async () => {
  offer('latest', '1.0.0');
  offer('canary', '2.0.0-beta.1');
  await expect(plan('latest', '1.0.0')).rejects.toThrow('1.0.0 is not newer than 1.0.0');
  await expect(plan('canary', '1.5.0')).rejects.toThrow('1.5.0 is not newer than 2.0.0-beta.1');
  await expect(plan('latest', '3.0.0', { arch: 'arm64' })).rejects.toThrow('is the feed for x64');
  const updateKey = createPublisher(dir()).publicKey;
  await expect(plan('latest', '3.0.0', { updateKey })).rejects.toThrow('not signed with this key');
});
