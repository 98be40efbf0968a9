// Builds what `npm start` runs, into dist/: the main process, the page, the script that gives the page
// its bridge, and the doubles. Only what is named on the command line, or everything.
import { chmod, copyFile, mkdir, readlink, rename, stat, symlink } from 'node:fs/promises';
import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'vite';

const root = fileURLToPath(new URL('..', import.meta.url)).replace(/\/$/, '');

const common = { configFile: false, root, logLevel: 'warn', resolve: { alias: { '@': root } } };

/** Shared by several programs, which are built side by side. */
const DOUBLES = 'dist/doubles';

const nodeProgram = (entry, outDir, { chunkFileNames = '[name].js', banner } = {}) => ({
  ...common,
  // They find their own native halves beside them.
  ssr: { noExternal: true, external: ['@parcel/watcher', 'node-pty', 'ssh2'] },
  build: {
    ssr: true,
    outDir,
    emptyOutDir: outDir !== DOUBLES,
    target: 'node20',
    minify: false,
    rolldownOptions: {
      input: entry,
      output: { format: 'es', entryFileNames: '[name].js', chunkFileNames, banner },
    },
  },
});

/** A single script that runs in a document before the document's own. */
const pageScript = (entry, name, global) => ({
  ...common,
  publicDir: false,
  build: {
    outDir: `dist/${name}`,
    emptyOutDir: true,
    minify: false,
    lib: { entry, formats: ['iife'], name: global, fileName: () => `${name}.js` },
  },
});

/** The application gives its children the login shell's PATH, on which this Node.js may not be: name it where a script can. */
const RUN_WITH_NODE = /\s/.test(process.execPath) ? '#!/usr/bin/env node' : `#!${process.execPath}`;

/** Connectors run on the Node.js in resources/. Here that is the one that runs this; Windows lets few users make links. */
async function provideNode() {
  const isWindows = process.platform === 'win32';
  const place = `${root}/resources/node-bin/${process.platform}-${process.arch}/node${isWindows ? '.exe' : ''}`;
  const isThere = isWindows ? stat(place) : readlink(place).then((target) => target === process.execPath);
  if (await isThere.catch(() => false)) return;
  await mkdir(dirname(place), { recursive: true });
  const fresh = `${place}.${process.pid}`;
  await (isWindows ? copyFile : symlink)(process.execPath, fresh);
  await rename(fresh, place);
}

/** Its chunks bear its name: one called like another double would take that one's place. */
const double = (name, banner) =>
  build(
    nodeProgram({ [name]: `test/doubles/${name}/main.ts` }, DOUBLES, { chunkFileNames: `${name}-[name].js`, banner }),
  );

const targets = {
  ui: () => build({ configFile: `${root}/vite.config.ts`, logLevel: 'warn' }),
  main: () => Promise.all([build(nodeProgram('main/main.ts', 'dist/main')), provideNode()]),
  // Into one target: the page and the embedded views are drawn by one shell.
  bridge: () =>
    Promise.all([
      build(pageScript('bridge/page/bridge.ts', 'bridge', 'vexelBridge')),
      build(pageScript('shell/page/inside/inside.ts', 'inside', 'vexelInside')),
    ]),
  harness: async () => {
    await double('harness', RUN_WITH_NODE);
    await chmod(`${root}/${DOUBLES}/harness.js`, 0o755);
  },
  api: () => double('api'),
  ingest: () => double('ingest'),
  mcp: () => double('mcp'),
  connectors: () => double('connectors'),
  feed: () => double('feed'),
  workspace: () => double('workspace'),
};

const names = process.argv.slice(2);
const started = performance.now();
await Promise.all((names.length > 0 ? names : Object.keys(targets)).map((name) => targets[name]()));
console.log(`Built in ${((performance.now() - started) / 1000).toFixed(1)} s`);
