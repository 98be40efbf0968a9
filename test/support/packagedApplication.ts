// Two packaged versions of the application with the scripted agent, for tests and the demo: the older is installed, and
// the feed offers the newer. Both trust a key of their own, which nobody else has.
import { execFile } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';

const run = promisify(execFile);
const root = fileURLToPath(new URL('../..', import.meta.url));

const OLDER_VERSION = '1.0.0';
export const NEWER_VERSION = '1.0.1';

/** Packages into `dir`. The newer version's files go to its folder `feed`, which `feedUrl` serves. */
export async function installOlderVersion(dir: string, feedUrl: string) {
  const key = path.join(dir, 'key.pem');
  mkdirSync(dir, { recursive: true });
  writeFileSync(key, generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }), {
    mode: 0o600,
  });
  const pack = (version: string, out: string) => {
    const options = { harness: path.join(root, 'dist/doubles'), feed: feedUrl, key, version, out: path.join(dir, out) };
    const args = Object.entries(options).flatMap(([name, value]) => [`--${name}`, value]);
    return run(process.execPath, [path.join(root, 'scripts/package.mjs'), ...args]);
  };
  await Promise.all([pack(OLDER_VERSION, 'older'), pack(NEWER_VERSION, 'feed')]);
  const archive = path.join(dir, 'older', `vexel-tavrin-${OLDER_VERSION}-linux-${process.arch}.tar.gz`);
  await run('tar', ['-xzf', archive, '-C', dir]);
  const folder = path.join(dir, 'vexel-tavrin');
  return { folder, launcher: path.join(folder, 'vexel-tavrin') };
}
