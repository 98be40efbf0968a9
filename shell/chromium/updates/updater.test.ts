// Checks updates from the feed to the installed version, with real archives. Whatever fails, the installed version must
// stay complete.
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { spawnSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type FeedDouble, startFeed } from '@/test/doubles/feed/start';
import { gateIn } from '@/test/doubles/harness/gate';
import { useTempDir } from '@/test/support/tempDir';
import type { UpdaterEvents } from '../../contract';
import { FileStore } from '../store';
import { ENTRY_FILE } from './release';
import { createPublisher } from './testing/publisher';
import { ReleaseUpdater } from './updater';

const dir = useTempDir();
let feed: FeedDouble;
let publisher: ReturnType<typeof createPublisher>;
let installDir = '';

beforeEach(async () => {
  installDir = join(dir(), 'in a folder');
  for (const version of ['0.8.0', '0.9.0', '1.0.0']) addInstalled(version);
  symlinkSync('versions/1.0.0', join(installDir, 'current'));
  mkdirSync(join(dir(), 'feed'));
  publisher = createPublisher(join(dir(), 'feed'));
  feed = await startFeed(join(dir(), 'feed'), dir());
});
afterEach(() => {
  vi.unstubAllEnvs();
  return feed.stop();
});

function addInstalled(version: string): void {
  const entry = join(installDir, 'versions', version, ENTRY_FILE);
  mkdirSync(dirname(entry), { recursive: true });
  writeFileSync(entry, version);
}

/** Returns the version that the launcher would start. */
const current = () => readFileSync(join(installDir, 'current', ENTRY_FILE), 'utf8');
const versions = () => readdirSync(join(installDir, 'versions')).sort();
const kept = () => join(dir(), 'data/updates/update.tar.gz');

/**
 * Simulates a start of this version. `heard` contains the events of the updater; repeated progress events are listed
 * once.
 */
function start(version = '1.0.0', url = feed.url) {
  const store = new FileStore(() => join(dir(), 'data/state.json'));
  const restart = vi.fn();
  const settings = { version, publicKey: publisher.publicKey, installDir };
  const updater = new ReleaseUpdater({ settings, userDataDir: () => join(dir(), 'data'), store, restart });
  const heard: string[] = [];
  const hear = (name: keyof UpdaterEvents) =>
    updater.on(name, (details) => {
      const what = `${name} ${(details as { version?: string } | undefined)?.version ?? ''}`.trim();
      if (heard.at(-1) !== what) heard.push(what);
    });
  for (const name of [
    'update-available',
    'update-not-available',
    'download-progress',
    'update-cancelled',
    'update-downloaded',
    'error',
  ] as const)
    hear(name);
  updater.setFeedURL({ provider: 'generic', url });
  return { updater, heard, restart };
}

async function checkAndDownload({ updater }: ReturnType<typeof start>) {
  await (
    await updater.checkForUpdates()
  )?.downloadPromise;
}

it('downloads a newer version, installs it on exit, and starts it', async () => {
  publisher.publish('2.0.0');
  const first = start();
  expect(() => first.updater.quitAndInstall()).toThrow('No update');
  await checkAndDownload(first);
  expect(first.heard).toEqual(['update-available 2.0.0', 'download-progress', 'update-downloaded 2.0.0']);
  expect(current()).toBe('1.0.0');
  first.updater.autoInstallOnAppQuit = false;
  first.updater.quitAndInstall();
  first.updater.quitAndInstall();
  expect(first.restart).toHaveBeenCalledOnce();
  await first.updater.finish();
  expect(current()).toBe('2.0.0');

  // The new version has no failure to report, and keeps the previous version.
  const second = start('2.0.0');
  expect(second.updater.takeFailedInstall()).toBeNull();
  await second.updater.checkForUpdates();
  expect(second.heard).toEqual(['update-not-available']);
  await expect.poll(versions).toEqual(['1.0.0', '2.0.0']);
  expect(existsSync(kept())).toBe(false);
});

it('checks a downloaded version without progress events, and downloads it again if it is damaged', async () => {
  publisher.publish('2.0.0');
  const run = start();
  await checkAndDownload(run);
  run.heard.length = 0;
  await checkAndDownload(run);
  expect(run.heard).toEqual(['update-available 2.0.0', 'update-downloaded 2.0.0']);

  writeFileSync(kept(), 'x'.repeat(readFileSync(kept()).length));
  feed.setScript({ '2.0.0.tar.gz': { status: 500, times: 1 } });
  await expect(checkAndDownload(run)).rejects.toThrow('HTTP 500');
  await run.updater.finish();
  expect(current()).toBe('1.0.0');
  await checkAndDownload(run);
  await run.updater.finish();
  expect(current()).toBe('2.0.0');
});

it('lets a listener postpone the download, and the user cancel and restart it', async () => {
  const gate = gateIn(dir());
  publisher.publish('2.0.0', {}, { [ENTRY_FILE]: '2.0.0', data: randomBytes(200_000).toString('base64') });
  feed.setScript({ '2.0.0.tar.gz': { stopAfter: 100_000, gate: gate.file } });
  const { updater, heard } = start();
  const stop = updater.on('update-available', () => (updater.autoDownload = false));
  const result = await updater.checkForUpdates();
  expect(result?.downloadPromise).toBeUndefined();
  const download = updater.downloadUpdate();
  await expect.poll(() => heard).toContain('download-progress');
  result!.cancellationToken.cancel();
  await expect(download).rejects.toMatchObject({ name: 'CancellationError' });
  expect(heard).toEqual(['update-available 2.0.0', 'download-progress', 'update-cancelled 2.0.0']);

  stop();
  updater.autoDownload = true;
  const again = await updater.checkForUpdates();
  gate.open();
  await Promise.all([updater.downloadUpdate(), again!.downloadPromise]);
  expect(heard).not.toContain('error');
  expect(feed.requests().filter((request) => request.includes('tar'))).toHaveLength(2);
  // Without `quitAndInstall`, the update is installed on exit only if `autoInstallOnAppQuit` is set.
  updater.autoInstallOnAppQuit = false;
  await updater.finish();
  expect(current()).toBe('1.0.0');
});

it('does not replace a version that another instance has installed and started during the download', async () => {
  const gate = gateIn(dir());
  publisher.publish('2.0.0');
  feed.setScript({ '2.0.0.tar.gz': { stopAfter: 50, gate: gate.file } });
  const run = start();
  const done = checkAndDownload(run);
  await expect.poll(() => run.heard).toContain('download-progress');
  addInstalled('2.0.0');
  writeFileSync(join(installDir, 'versions/2.0.0/running'), '');
  unlinkSync(join(installDir, 'current'));
  symlinkSync('versions/2.0.0', join(installDir, 'current'));
  gate.open();
  await done;
  expect(existsSync(join(installDir, 'current/running'))).toBe(true);
});

it('continues with what a killed run has left behind', async () => {
  publisher.publish('2.0.0');
  const first = start();
  await checkAndDownload(first);
  // Simulate that this run was killed before it could install the update, and an earlier run while it was unpacking.
  const { pid } = spawnSync('true');
  mkdirSync(join(installDir, `.unpacking-${pid}/vexel-tavrin`), { recursive: true });
  writeFileSync(join(installDir, 'versions/2.0.0', ENTRY_FILE), 'half');
  symlinkSync('versions/2.0.0', join(installDir, 'current.new'));
  writeFileSync(`${kept()}.part`, 'half');

  const second = start();
  await expect.poll(() => readdirSync(installDir).sort()).toEqual(['current', 'current.new', 'versions']);
  await expect.poll(versions).toEqual(['0.9.0', '1.0.0', '2.0.0']);
  await checkAndDownload(second);
  expect(second.heard).toEqual(['update-available 2.0.0', 'update-downloaded 2.0.0']);
  await second.updater.finish();
  expect(current()).toBe('2.0.0');
});

it('reports once on the next start that the installation on exit has failed', async () => {
  publisher.publish('2.0.0');
  const first = start();
  await checkAndDownload(first);
  const link = join(installDir, 'current');
  unlinkSync(link);
  mkdirSync(join(link, 'in the way'), { recursive: true });
  await first.updater.finish();
  const { updater } = start();
  expect([updater.takeFailedInstall(), updater.takeFailedInstall()]).toEqual(['2.0.0', null]);
});

it.each<[string, RegExp, () => void]>([
  [
    'a changed byte in the archive',
    /doesn't match its publisher's signature/,
    () => {
      const archive = publisher.publish('2.0.0');
      const content = readFileSync(archive);
      content[content.length >> 1]! ^= 1;
      writeFileSync(archive, content);
    },
  ],
  ['more bytes than announced', /more than/, () => appendFileSync(publisher.publish('2.0.0'), 'more')],
  [
    'metadata that was signed with another key',
    /not signed by its publisher/,
    () => {
      const { write } = createPublisher(join(dir(), 'feed'));
      publisher.publish('2.0.0');
      write(readFileSync(publisher.metadataFile, 'utf8'));
    },
  ],
  [
    'metadata without a signature',
    /HTTP 404/,
    () => {
      publisher.publish('2.0.0');
      unlinkSync(`${publisher.metadataFile}.sig`);
    },
  ],
  ['invalid metadata with a valid signature', /JSON/, () => publisher.write('version: 2.0.0')],
  [
    'a file name that leads to another folder',
    /not a plain file name/,
    () => publisher.publish('2.0.0', { file: '../x.tar.gz' }),
  ],
  [
    'a version that leads to another folder',
    /not a valid version/,
    () => publisher.publish('2.0.0', { version: '../2.0.0' }),
  ],
  ['the archive of another version', /2\.0\.0/, () => publisher.publish('1.5.0', { version: '2.0.0' })],
  [
    'an archive without the program',
    /doesn't contain version 2\.0\.0/,
    () => publisher.publish('2.0.0', {}, { other: '' }),
  ],
  [
    'an error of the disk',
    /sync/,
    () => {
      publisher.publish('2.0.0');
      writeFileSync(join(dir(), 'sync'), '#!/bin/sh\nexit 1\n', { mode: 0o700 });
      vi.stubEnv('PATH', `${dir()}:${process.env.PATH}`);
    },
  ],
  [
    'a feed that is unavailable',
    /HTTP 503/,
    () => {
      publisher.publish('2.0.0');
      feed.setScript({ '*': { status: 503 } });
    },
  ],
  [
    'an interrupted download',
    /terminated/,
    () => {
      publisher.publish('2.0.0');
      feed.setScript({ '2.0.0.tar.gz': { stopAfter: 50 } });
    },
  ],
  [
    'an installation that cannot be written to',
    /read-only volume/,
    () => {
      publisher.publish('2.0.0');
      installDir = '/sys';
    },
  ],
])('installs nothing after %s', async (_what, message, prepare) => {
  const place = installDir;
  prepare();
  const run = start();
  await expect(checkAndDownload(run)).rejects.toThrow(message);
  expect(run.heard.filter((what) => what === 'error')).toHaveLength(1);
  await run.updater.finish();
  installDir = place;
  expect(readdirSync(installDir).sort()).toEqual(['current', 'versions']);
  expect(versions()).not.toContain('2.0.0');
  expect(current()).toBe('1.0.0');
  expect(existsSync(`${kept()}.part`)).toBe(false);
});
