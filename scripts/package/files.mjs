// Copies into a packaged build what it needs beside its bundles, and leaves out what only building or reading needs.
import { existsSync, readFileSync } from 'node:fs';
import { copyFile, cp, mkdir, readdir, rename } from 'node:fs/promises';
import path from 'node:path';
import { EXTERNAL_PACKAGES, root } from '../bundles.mjs';

const platformKey = `${process.platform}-${process.arch}`;

/** That of the Node.js that runs this, which is the one that the packaged build gets, too. */
const npm = path.resolve(process.execPath, '../../lib/node_modules/npm');

/** A package's folder, found from another's as Node.js finds it. */
function findPackage(name, from) {
  const found = path.join(from, 'node_modules', name);
  if (existsSync(found)) return found;
  return from === root ? undefined : findPackage(name, path.dirname(from));
}

/** The folders of the packages, and of all that they require. */
function withDependencies(names, from = root, folders = new Set()) {
  for (const folder of names.map((name) => findPackage(name, from))) {
    // Those for other systems are not installed.
    if (!folder || folders.has(folder)) continue;
    folders.add(folder);
    const { dependencies, optionalDependencies } = JSON.parse(readFileSync(path.join(folder, 'package.json'), 'utf8'));
    withDependencies(Object.keys({ ...dependencies, ...optionalDependencies }), folder, folders);
  }
  return folders;
}

/** Programs, data and licences; of compiled programs those that this Node.js can load. */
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

/** The package manager's packages go by another name until it is installed for the user. */
async function copyNpm(target) {
  const unneeded = ['docs', 'man', 'node_modules/.bin'].map((name) => path.join(npm, name));
  await cp(npm, target, { recursive: true, filter: (file) => !unneeded.includes(file) });
  await rename(path.join(target, 'node_modules'), path.join(target, 'npm_deps'));
}

/** What the machine lacks for a packaged build, as a sentence. */
export function missingFiles() {
  const missing = EXTERNAL_PACKAGES.find((name) => !findPackage(name, root));
  if (missing) return `The package ${missing} is not installed. Run "npm ci" first.`;
  return existsSync(npm) ? undefined : `This Node.js comes without npm: ${npm} is missing.`;
}

export async function copyFiles(target, harness) {
  const resources = path.join(target, 'resources');
  const node = path.join(resources, 'node-bin', platformKey, 'node');
  await mkdir(path.dirname(node), { recursive: true });
  await Promise.all([
    copyPackages(target),
    copyNpm(path.join(resources, 'npm-bin')),
    copyFile(process.execPath, node),
    copyFile(path.join(root, 'resources/icon.png'), path.join(resources, 'icon.png')),
    // Links stay as they are, or they would lead to this machine's folders.
    cp(harness, path.join(resources, 'vexel-harness', platformKey), { recursive: true, verbatimSymlinks: true }),
  ]);
}
