// Builds what `npm start` runs, into dist/: the main process, the page, the script that gives the page
// its bridge, and the scripted agent. Only what is named on the command line, or everything.
import { chmod } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { build } from 'vite';

const root = fileURLToPath(new URL('..', import.meta.url)).replace(/\/$/, '');

/** Packages with a compiled part of their own are loaded from node_modules, not bundled. */
const NATIVE = ['node-pty', '@parcel/watcher'];

const common = { configFile: false, root, logLevel: 'warn', resolve: { alias: { '@': root } } };

const nodeProgram = (entry, outDir, banner) => ({
  ...common,
  ssr: { noExternal: true, external: NATIVE },
  build: {
    ssr: true,
    outDir,
    emptyOutDir: true,
    target: 'node20',
    minify: false,
    rolldownOptions: { input: entry, output: { format: 'es', entryFileNames: '[name].js', chunkFileNames: '[name].js', banner } },
  },
});

const targets = {
  ui: () => build({ configFile: `${root}/vite.config.ts`, logLevel: 'warn' }),
  main: () => build(nodeProgram('main/main.ts', 'dist/main')),
  bridge: () => build({
    ...common,
    publicDir: false,
    build: {
      outDir: 'dist/bridge',
      emptyOutDir: true,
      minify: false,
      lib: { entry: 'bridge/page/bridge.ts', formats: ['iife'], name: 'vexelBridge', fileName: () => 'bridge.js' },
    },
  }),
  harness: async () => {
    await build({ ...nodeProgram({ harness: 'test/doubles/harness/main.ts' }, 'dist/doubles', '#!/usr/bin/env node') });
    await chmod(`${root}/dist/doubles/harness.js`, 0o755);
  },
};

const names = process.argv.slice(2);
const started = performance.now();
await Promise.all((names.length > 0 ? names : Object.keys(targets)).map((name) => targets[name]()));
console.log(`Built in ${((performance.now() - started) / 1000).toFixed(1)} s`);
