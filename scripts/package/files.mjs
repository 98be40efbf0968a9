// Copies everything that a packaged build needs besides its bundles, and leaves out files that are only for building or
// reading.
import { existsSync, readFileSync } from 'node:fs';
import { copyFile, cp, mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { EXTERNAL_PACKAGES, LICENCE_LIST, root } from '../bundles.mjs';

const platformKey = `${process.platform}-${process.arch}`;

/** The packaged build contains the Node.js that runs this script, and the npm and the licence that came with it. */
const nodeDir = path.resolve(process.execPath, '../..');
const npm = path.join(nodeDir, 'lib/node_modules/npm');
/** The first path is the one in the official archives of Node.js, the second the one in Debian packages. */
const nodeLicence = ['LICENSE', 'share/doc/nodejs/copyright'].map((name) => path.join(nodeDir, name)).find(existsSync);

/** The publisher may add programs, extensions and skills here. The packaged build looks for them in its resources. */
const ADDED_RESOURCES = [
  'packages/extensions',
  'packages/mcp-servers',
  'resources/agent-desktop',
  'resources/connector-skills',
  'resources/tavrin-skills',
].filter((name) => existsSync(path.join(root, name)));

/** Finds a package's folder as Node.js does for an import in the folder `from`. */
function findPackage(name, from) {
  const found = path.join(from, 'node_modules', name);
  if (existsSync(found)) return found;
  return from === root ? undefined : findPackage(name, path.dirname(from));
}

/** The folders of the packages and of all their dependencies. */
function withDependencies(names, from = root, folders = new Set()) {
  for (const folder of names.map((name) => findPackage(name, from))) {
    // Packages for other systems aren't installed.
    if (!folder || folders.has(folder)) continue;
    folders.add(folder);
    const { dependencies, optionalDependencies } = JSON.parse(readFileSync(path.join(folder, 'package.json'), 'utf8'));
    withDependencies(Object.keys({ ...dependencies, ...optionalDependencies }), folder, folders);
  }
  return folders;
}

/** Keeps scripts, data, licences, and the native modules that this Node.js can load. */
function isNeeded(file) {
  if (/\/(?:node_modules|obj\.target|tests?)\//.test(file)) return false;
  if (!file.endsWith('.node')) return /\.(?:[cm]?js|json)$|(?:^|\/)licen[cs]e[^/]*$/i.test(file);
  const [, system = platformKey] = /((?:android|darwin|freebsd|linux|win32)-[a-z\d]+)/.exec(file) ?? [];
  const [, abi = process.versions.modules] = /-(\d+)\.node$/.exec(file) ?? [];
  return system === platformKey && abi === process.versions.modules;
}

async function copyPackages(target) {
  for (const folder of withDependencies(EXTERNAL_PACKAGES)) {
    const copy = path.join(target, path.relative(root, folder));
    for (const file of (await readdir(folder, { recursive: true })).filter((name) => isNeeded(`/${name}`))) {
      await mkdir(path.dirname(path.join(copy, file)), { recursive: true });
      await copyFile(path.join(folder, file), path.join(copy, file));
    }
  }
}

/** The application expects npm's dependencies in `npm_deps`, and renames the folder when it copies npm for the user. */
async function copyNpm(target) {
  const unneeded = ['docs', 'man', 'node_modules/.bin'].map((name) => path.join(npm, name));
  await cp(npm, target, { recursive: true, filter: (file) => !unneeded.includes(file) });
  await rename(path.join(target, 'node_modules'), path.join(target, 'npm_deps'));
}

/** Returns a sentence about a file that the build needs and this machine doesn't have. */
export function missingFiles() {
  const missing = EXTERNAL_PACKAGES.find((name) => !findPackage(name, root));
  if (missing) return `The package ${missing} is not installed. Run "npm ci" first.`;
  if (!existsSync(npm)) return `This Node.js installation doesn't include npm: ${npm} is missing.`;
  return nodeLicence
    ? undefined
    : `This Node.js installation doesn't include its licence: ${nodeDir}/LICENSE is missing.`;
}

export async function copyFiles(target, harness) {
  const resources = path.join(target, 'resources');
  const node = path.join(resources, 'node-bin', platformKey, 'node');
  // Links must stay as they are. Otherwise they would point to folders of this machine.
  const copyFolder = (from, to) => cp(from, path.join(resources, to), { recursive: true, verbatimSymlinks: true });
  await mkdir(path.dirname(node), { recursive: true });
  await Promise.all([
    copyPackages(target),
    copyNpm(path.join(resources, 'npm-bin')),
    copyFile(process.execPath, node),
    copyFile(path.join(root, 'resources/icon.png'), path.join(resources, 'icon.png')),
    copyFolder(harness, `vexel-harness/${platformKey}`),
    ...ADDED_RESOURCES.map((name) => copyFolder(path.join(root, name), path.basename(name))),
  ]);
}

/** Writes the licences and notices of everything in the finished bundles, and of Node.js, into one file. */
export async function writeNotices(target) {
  const notices = new Set();
  const add = (name, text) => notices.add(`${name}\n\n${text.trim()}\n`);
  add('Node.js', await readFile(nodeLicence, 'utf8'));
  // Vite doesn't list packages that only contribute fonts or styles. All of those are direct dependencies.
  const names = new Set(Object.keys(JSON.parse(await readFile(path.join(root, 'package.json'), 'utf8')).dependencies));
  for (const bundle of await readdir(path.join(target, 'dist'))) {
    const list = path.join(target, 'dist', bundle, LICENCE_LIST);
    // Some packages name their licence, but don't contain its text.
    for (const { name, identifier, text = identifier } of JSON.parse(await readFile(list, 'utf8'))) {
      names.add(name);
      add(name, text);
    }
    await rm(list);
  }
  // Some packages contain code of others, whose notices are in a separate file.
  for (const name of names) {
    const folder = findPackage(name, root);
    const files = folder ? await readdir(folder) : [];
    for (const file of files.filter((file) => /^(?:licen[cs]e|notice|third.?party)/i.test(file)))
      add(name, await readFile(path.join(folder, file), 'utf8'));
  }
  await writeFile(path.join(target, 'licences.txt'), [...notices].join(`\n${'-'.repeat(80)}\n\n`));
}
