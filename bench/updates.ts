// Measures how long an update takes until it can be installed, compared with downloading and
// unpacking the same archive.
import { execFileSync } from 'node:child_process';
import { createWriteStream, mkdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { FileStore } from '@/shell/chromium/store';
import { ENTRY_FILE } from '@/shell/chromium/updates/release';
import { createPublisher } from '@/shell/chromium/updates/testing/publisher';
import { ReleaseUpdater } from '@/shell/chromium/updates/updater';
import { startFeed } from '@/test/doubles/feed/start';
import { bestOf, inTemporaryFolder, type Measurement, timed } from './measurement';

export function benchUpdate(): Promise<Measurement> {
  return inTemporaryFolder(async (dir) => {
    const feedDir = path.join(dir, 'feed');
    mkdirSync(feedDir);
    const publisher = createPublisher(feedDir);
    // This is by far the largest file of a packaged build.
    const files = { [ENTRY_FILE]: '', node: readFileSync(process.execPath) };
    const archive = path.basename(publisher.publish('2.0.0', {}, files));
    const feed = await startFeed(feedDir, dir);
    let runs = 0;
    const makeFolder = () => {
      const folder = path.join(dir, `run-${(runs += 1)}`);
      mkdirSync(path.join(folder, 'versions'), { recursive: true });
      return folder;
    };

    const update = async () => {
      const installDir = makeFolder();
      const updater = new ReleaseUpdater({
        settings: { version: '1.0.0', publicKey: publisher.publicKey, installDir },
        userDataDir: () => installDir,
        store: new FileStore(() => path.join(installDir, 'state.json')),
        restart() {},
      });
      updater.setFeedURL({ provider: 'generic', url: feed.url });
      const offered = new Promise((resolve) => updater.once('update-available', resolve));
      const check = updater.checkForUpdates();
      await offered;
      return timed(async () => (await check)?.downloadPromise);
    };
    const fetchAndUnpack = () => {
      const folder = makeFolder();
      const file = path.join(folder, archive);
      return timed(async () => {
        const { body } = await fetch(`${feed.url}/${archive}`);
        await pipeline(body!, createWriteStream(file));
        execFileSync('tar', ['-xzf', file, '-C', folder]);
      });
    };
    try {
      return {
        name: 'downloading and preparing an update',
        unit: 'ms',
        ...(await bestOf(5, update, fetchAndUnpack)),
        aim: { ratio: 1.5 },
        note: 'baseline: the archive downloaded, then unpacked',
      };
    } finally {
      await feed.stop();
    }
  });
}
