// Two packaged versions of the application with the scripted agent, for tests and the demo. The older version is
// installed, and the feed offers the newer one. Both trust a signing key that is created only for them.
import { execFile } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';

const run = promisify(execFile);
const root = fileURLToPath(new URL('../..', import.meta.url));

const OLDER_VERSION = '7.77.0';
export const NEWER_VERSION = '7.77.1';

/** Packages the application into `dir`. `feedUrl` must serve its folder `feed`, which contains the newer version. */
export async function installOlderVersion(dir: string, feedUrl: string) {
  const key = path.join(dir, 'key.pem');
  mkdirSync(dir, { recursive: true });
  writeFileSync(key, generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }), {
    mode: 0o600,
  });
  const out = path.join(dir, 'feed');
  const options = { harness: path.join(root, 'dist/doubles'), feed: feedUrl, key, version: NEWER_VERSION, out };
  const args = Object.entries(options).flatMap(([name, value]) => [`--${name}`, value]);
  await run(process.execPath, [path.join(root, 'scripts/package.mjs'), ...args]);
  await run('tar', ['-xzf', path.join(out, `vexel-tavrin-${NEWER_VERSION}-linux-${process.arch}.tar.gz`), '-C', dir]);
  const folder = path.join(dir, 'vexel-tavrin');
  renumber(folder);
  return { folder, launcher: path.join(folder, 'vexel-tavrin') };
}

/** Turns the newer version into the older one by changing only its number, because packaging takes long. */
function renumber(folder: string): void {
  const version = path.join(folder, 'versions', OLDER_VERSION);
  renameSync(path.join(folder, 'versions', NEWER_VERSION), version);
  rmSync(path.join(folder, 'current'));
  symlinkSync(`versions/${OLDER_VERSION}`, path.join(folder, 'current'));
  const isOwn = (name: string) => /^(package\.json|dist\/.*\.js)$/.test(name);
  for (const name of readdirSync(version, { recursive: true, encoding: 'utf8' }).filter(isOwn)) {
    const file = path.join(version, name);
    const text = readFileSync(file, 'utf8');
    if (text.includes(NEWER_VERSION)) writeFileSync(file, text.replaceAll(NEWER_VERSION, OLDER_VERSION));
  }
}
