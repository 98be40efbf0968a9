// Builds what people install: an archive that holds everything but the browser. Beside it lie the files that offer it
// to those who have an older version, signed with the publisher's key.
import { execFileSync } from 'node:child_process';
import { createHash, createPrivateKey, createPublicKey } from 'node:crypto';
import { accessSync, constants, readFileSync, realpathSync } from 'node:fs';
import { copyFile, mkdir, mkdtemp, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { parseArgs } from 'node:util';
import semver from 'semver';
import { tsImport } from 'tsx/esm/api';
import { bundles, root } from './bundles.mjs';
import { copyFiles, missingFiles } from './package/files.mjs';

const USAGE = `npm run package -- --harness <folder> --feed <address> --key <file> [options]

  --harness <folder>         the agent; its program is bin/vexel in there
  --feed <address>           where installed copies will look for newer versions
  --key <file>               the publisher's private key (openssl genpkey -algorithm ed25519)
  --version <version>        in place of the one in package.json
  --channel latest|canary    who is offered this version: everybody, or those who chose early ones
  --out <folder>             gets the archive and the feed's files; otherwise release/ does
  --crash-dsn <address>      where crash reports go
  --analytics-token <token>  the project that counts usage
  --analytics-capture        counts usage`;

function stop(message) {
  console.error(`${message}\n\n${USAGE}`);
  process.exit(1);
}

function readOptions() {
  const text = { type: 'string' };
  try {
    return parseArgs({
      options: {
        harness: text,
        feed: text,
        key: text,
        version: { ...text, default: JSON.parse(readFileSync(`${root}/package.json`, 'utf8')).version },
        channel: { ...text, default: 'latest' },
        out: { ...text, default: `${root}/release` },
        'crash-dsn': text,
        'analytics-token': text,
        'analytics-capture': { type: 'boolean' },
      },
    }).values;
  } catch (error) {
    return stop(error.message);
  }
}

/** Whatever `read` throws means that the option can't be used. */
function check(read, complaint) {
  try {
    const value = read();
    if (value) return value;
  } catch {
    // The complaint says it.
  }
  return stop(complaint);
}

if (process.platform !== 'linux') stop('Packages are built for Linux only, and on Linux.');
const options = readOptions();
for (const name of ['harness', 'feed', 'key']) if (!options[name]) stop(`--${name} is missing.`);
const { version, channel } = options;
const harness = check(() => {
  const folder = realpathSync(options.harness);
  const program = realpathSync(`${folder}/bin/vexel`);
  accessSync(program, constants.X_OK);
  return program.startsWith(`${folder}/`) && folder;
}, `--harness: ${options.harness} does not hold a program bin/vexel.`);
const feedUrl = check(
  () => /^https?:$/.test(new URL(options.feed).protocol) && options.feed.replace(/\/+$/, ''),
  `--feed: ${options.feed} is no web address.`,
);
const privateKey = check(() => {
  const key = createPrivateKey(readFileSync(options.key));
  return key.asymmetricKeyType === 'ed25519' && key;
}, `--key: ${options.key} holds no Ed25519 private key.`);
if (semver.valid(version) !== version) stop(`--version: ${version} is no version.`);
if (!['latest', 'canary'].includes(channel)) stop(`--channel: ${channel} is neither latest nor canary.`);
const crashDsn = options['crash-dsn'];
if (crashDsn && !/^https?:\/\/[^@/\s]+@[^/\s]+\/\S*\d$/.test(crashDsn))
  stop(`--crash-dsn: ${crashDsn} is no address with a key and a project, as in https://key@host/1.`);
const missing = missingFiles();
if (missing) stop(missing);

const { ARCHIVE_FOLDER, metadataFileName, signatureFileName, signRelease } = await tsImport(
  '../shell/chromium/updates/release.ts',
  import.meta.url,
);
const out = path.resolve(options.out);
await mkdir(out, { recursive: true });
const work = await mkdtemp(`${out}/.work-`);
try {
  const installation = `${work}/${ARCHIVE_FOLDER}`;
  const target = `${installation}/versions/${version}`;
  const release = {
    version,
    feedUrl,
    updateKey: createPublicKey(privateKey).export({ type: 'spki', format: 'pem' }),
    crashDsn,
    analyticsToken: options['analytics-token'],
    analyticsCapture: options['analytics-capture'],
  };
  const define = { __VEXEL_PACKAGED__: 'true', __VEXEL_RELEASE__: JSON.stringify(release) };
  await Promise.all([
    ...Object.values(bundles(`${target}/dist`, define)).map((build) => build()),
    copyFiles(target, harness),
  ]);
  await writeFile(`${target}/package.json`, JSON.stringify({ name: ARCHIVE_FOLDER, version, type: 'module' }));
  await symlink(`versions/${version}`, `${installation}/current`);
  for (const name of ['vexel-tavrin', 'install.sh'])
    await copyFile(`${root}/scripts/package/${name}`, `${installation}/${name}`);

  const file = `${ARCHIVE_FOLDER}-${version}-linux-${process.arch}.tar.gz`;
  // The same files give the same archive, whoever builds it and when.
  const sameForAll = ['--sort=name', '--mtime=2000-01-01Z', '--owner=0', '--group=0', '--numeric-owner'];
  const packing = [...sameForAll, '--mode=u+rw,go+rX,go-w', '--use-compress-program=gzip -n'];
  execFileSync('tar', ['--create', `--file=${work}/${file}`, ...packing, '-C', work, ARCHIVE_FOLDER]);
  const archive = await readFile(`${work}/${file}`);
  const sha512 = createHash('sha512').update(archive).digest('hex');
  const metadata = Buffer.from(JSON.stringify({ version, arch: process.arch, file, size: archive.length, sha512 }));
  const metadataFile = metadataFileName(channel);
  await rename(`${work}/${file}`, `${out}/${file}`);
  await writeFile(`${out}/${metadataFile}`, metadata);
  await writeFile(
    `${out}/${signatureFileName(metadataFile)}`,
    signRelease(metadata, privateKey.export({ type: 'pkcs8', format: 'pem' })),
  );
  console.log(`${out}/${file} (${Math.round(archive.length / 1e6)} MB), with ${metadataFile} and its signature`);
} finally {
  await rm(work, { recursive: true, force: true });
}
