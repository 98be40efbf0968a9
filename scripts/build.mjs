// Builds what `npm start` runs into dist/: the main process, the page, the script that gives the page its
// bridge, and the test doubles. Arguments select what to build ("doubles" means all doubles). Without
// arguments, everything is built.
import { chmod, copyFile, mkdir, readlink, rename, stat, symlink } from 'node:fs/promises';
import { dirname } from 'node:path';
import { build } from 'vite';
import { bundles, nodeProgram, root } from './bundles.mjs';
import './systemErrors.mjs';

/** All doubles are built into this folder, at the same time. */
const DOUBLES = 'dist/doubles';

/**
 * The first line of the scripted agent. It contains the full path of this Node.js, because the login shell's PATH may
 * not contain it.
 */
const RUN_WITH_NODE = /\s/.test(process.execPath) ? '#!/usr/bin/env node' : `#!${process.execPath}`;

/**
 * Connectors run on the Node.js in resources/. In a checkout, that is the Node.js that runs this script. Windows needs
 * a copy, because most users can't create links there.
 */
async function provideNode() {
  const isWindows = process.platform === 'win32';
  const place = `${root}/resources/node-bin/${process.platform}-${process.arch}/node${isWindows ? '.exe' : ''}`;
  if (!isWindows) return provideLink(process.execPath, place);
  if (await stat(place).catch(() => false)) return;
  await mkdir(dirname(place), { recursive: true });
  await copyFile(process.execPath, `${place}.${process.pid}`);
  await rename(`${place}.${process.pid}`, place);
}

async function provideLink(target, place) {
  if ((await readlink(place).catch(() => '')) === target) return;
  await mkdir(dirname(place), { recursive: true });
  await symlink(target, `${place}.${process.pid}`);
  await rename(`${place}.${process.pid}`, place);
}

/** The names of the chunks contain the double's name, so that no double overwrites the chunks of another. */
const double = (name, banner) =>
  build(
    nodeProgram({ [name]: `test/doubles/${name}/main.ts` }, DOUBLES, { chunkFileNames: `${name}-[name].js`, banner }),
  );

const application = bundles(`${root}/dist`);
const doubles = {
  harness: async () => {
    await double('harness', RUN_WITH_NODE);
    await chmod(`${root}/${DOUBLES}/harness.js`, 0o755);
    // A packaged build expects its agent's program at this path.
    if (process.platform === 'linux') await provideLink('../harness.js', `${root}/${DOUBLES}/bin/vexel`);
  },
  api: () => double('api'),
  ingest: () => double('ingest'),
  mcp: () => double('mcp'),
  connectors: () => double('connectors'),
  feed: () => double('feed'),
  workspace: () => double('workspace'),
};
const targets = {
  ...application,
  main: () => Promise.all([application.main(), provideNode()]),
  ...doubles,
};

const names = process.argv.slice(2).flatMap((name) => (name === 'doubles' ? Object.keys(doubles) : name));
const started = performance.now();
await Promise.all((names.length > 0 ? names : Object.keys(targets)).map((name) => targets[name]()));
console.log(`Built in ${((performance.now() - started) / 1000).toFixed(1)} s`);
