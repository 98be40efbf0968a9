// Builds the archive that users install. It contains everything except the browser. Signed metadata beside it offers the
// version to copies that are already installed.
import { execFileSync } from 'node:child_process';
import { createHash, createPrivateKey, createPublicKey } from 'node:crypto';
import { accessSync, constants, readFileSync, realpathSync } from 'node:fs';
import { copyFile, mkdir, mkdtemp, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { parseArgs } from 'node:util';
import semver from 'semver';
import { tsImport } from 'tsx/esm/api';
import { bundles, root } from './bundles.mjs';
import { copyFiles, missingFiles, writeNotices } from './package/files.mjs';

const USAGE = `npm run package -- --harness <folder> --feed <address> --key <file> [options]

  --harness <folder>         contains the agent, with its program at bin/vexel
  --feed <address>           where installed copies look for newer versions
  --key <file>               the publisher's private key (openssl genpkey -algorithm ed25519)
  --version <version>        instead of the one in package.json
  --channel latest|canary    offers this version to everyone (the default), or only to users who chose early versions
  --out <folder>             for the archive and its metadata, instead of release/
  --crash-dsn <address>      where crash reports are sent
  --analytics-token <token>  the project that receives usage counts; also needs --analytics-capture
  --analytics-capture        turns on usage counts; also needs --analytics-token`;

function stop(message) {
  console.error(`${message}\n\n${USAGE}`);
  process.exit(1);
}

const project = JSON.parse(readFileSync(`${root}/package.json`, 'utf8'));

function readOptions() {
  const text = { type: 'string' };
  try {
    return parseArgs({
      options: {
        harness: text,
        feed: text,
        key: text,
        version: { ...text, default: project.version },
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

/** Returns the result of `read`. If there is none or `read` fails, prints the complaint and exits. */
function check(read, complaint) {
  try {
    const value = read();
    if (value) return value;
  } catch {
    // The complaint explains it.
  }
  return stop(complaint);
}

if (process.platform !== 'linux') stop('Packages can only be built on Linux and for Linux.');
// Tests and the demo run this script directly. Their packages never leave this machine, so any Node.js will do.
if (process.env.npm_lifecycle_event === 'package' && !semver.satisfies(process.version, project.engines.node))
  stop(
    `A package includes the Node.js version that builds it. This must be ${project.engines.node}, but you are using ${process.version}.`,
  );
const options = readOptions();
for (const name of ['harness', 'feed', 'key']) if (!options[name]) stop(`--${name} is missing.`);
const { version, channel } = options;
const harness = check(() => {
  const folder = realpathSync(options.harness);
  const program = realpathSync(`${folder}/bin/vexel`);
  accessSync(program, constants.X_OK);
  return program.startsWith(`${folder}/`) && folder;
}, `--harness: ${options.harness} does not contain the program bin/vexel.`);
const feedUrl = check(
  () => /^https?:$/.test(new URL(options.feed).protocol) && options.feed.replace(/\/+$/, ''),
  `--feed: ${options.feed} is not a web address.`,
);
const privateKey = check(() => {
  const key = createPrivateKey(readFileSync(options.key));
  return key.asymmetricKeyType === 'ed25519' && key;
}, `--key: ${options.key} is not an Ed25519 private key.`);
if (semver.valid(version) !== version) stop(`--version: ${version} is not a valid version.`);
if (!['latest', 'canary'].includes(channel)) stop(`--channel: must be latest or canary, not ${channel}.`);
const crashDsn = options['crash-dsn'];
if (crashDsn && !/^https?:\/\/[^@/\s]+@[^/\s]+\/\S*\d$/.test(crashDsn))
  stop(`--crash-dsn: ${crashDsn} is not an address with a key and a project, such as https://key@host/1.`);
const { 'analytics-token': analyticsToken, 'analytics-capture': analyticsCapture } = options;
if (!analyticsToken !== !analyticsCapture) stop('--analytics-token and --analytics-capture must be used together.');
const missing = missingFiles();
if (missing) stop(missing);

const { ARCHIVE_FOLDER, metadataFileName, signatureFileName, signRelease } = await tsImport(
  '../shell/chromium/updates/release.ts',
  import.meta.url,
);
const { releaseChannels } = await tsImport('./package/channels.ts', import.meta.url);
const updateKey = createPublicKey(privateKey).export({ type: 'spki', format: 'pem' });
const { arch } = process;
const channels = await releaseChannels(channel, { version, arch, feedUrl, updateKey }).catch((error) =>
  stop(error.message),
);
const out = path.resolve(options.out);
await mkdir(out, { recursive: true });
const work = await mkdtemp(`${out}/.work-`);
try {
  const installation = `${work}/${ARCHIVE_FOLDER}`;
  const target = `${installation}/versions/${version}`;
  const release = { version, feedUrl, updateKey, crashDsn, analyticsToken, analyticsCapture };
  const define = { __VEXEL_PACKAGED__: 'true', __VEXEL_RELEASE__: JSON.stringify(release) };
  await Promise.all([
    ...Object.values(bundles(`${target}/dist`, define)).map((build) => build()),
    copyFiles(target, harness),
  ]);
  await writeNotices(target);
  await writeFile(`${target}/package.json`, JSON.stringify({ name: ARCHIVE_FOLDER, version, type: 'module' }));
  await symlink(`versions/${version}`, `${installation}/current`);
  for (const name of ['vexel-tavrin', 'install.sh'])
    await copyFile(`${root}/scripts/package/${name}`, `${installation}/${name}`);

  const file = `${ARCHIVE_FOLDER}-${version}-linux-${arch}.tar.gz`;
  // The same files always give the same archive, no matter who packs them or when.
  const reproducible = ['--sort=name', '--mtime=2000-01-01Z', '--owner=0', '--group=0', '--numeric-owner'];
  const packing = [...reproducible, '--mode=u+rw,go+rX,go-w', '--use-compress-program=gzip -n'];
  execFileSync('tar', ['--create', `--file=${work}/${file}`, ...packing, '-C', work, ARCHIVE_FOLDER]);
  const archive = await readFile(`${work}/${file}`);
  const sha512 = createHash('sha512').update(archive).digest('hex');
  const metadata = Buffer.from(JSON.stringify({ version, arch, file, size: archive.length, sha512 }));
  const signature = signRelease(metadata, privateKey.export({ type: 'pkcs8', format: 'pem' }));
  await rename(`${work}/${file}`, `${out}/${file}`);
  const written = [file];
  for (const metadataFile of channels.map(metadataFileName)) {
    await writeFile(`${out}/${metadataFile}`, metadata);
    await writeFile(`${out}/${signatureFileName(metadataFile)}`, signature);
    written.push(metadataFile, signatureFileName(metadataFile));
  }
  console.log(`Upload these files from ${out} to ${feedUrl}, in this order:\n  ${written.join('\n  ')}`);
} finally {
  await rm(work, { recursive: true, force: true });
}
