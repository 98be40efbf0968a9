// The bundles that make up the application. A checkout runs them from dist/, a packaged build from its own folder.
import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'vite';

export const root = fileURLToPath(new URL('..', import.meta.url)).replace(/\/$/, '');

/** These packages load native files from their own folders, so they can't be bundled. */
export const EXTERNAL_PACKAGES = ['@sentry/node-cpu-profiler', '@lydell/node-pty', 'koffi', 'ssh2'];

/** Vite writes the licences of the packages in a bundle into this file beside it. */
export const LICENCE_LIST = 'licences.json';

/** Turns off warnings about slow plugins, which would otherwise appear at the first start on a busy machine. */
const checks = { bundlerTimings: false };

const common = { configFile: false, root, logLevel: 'warn', resolve: { alias: { '@': root } } };

export const nodeProgram = (entry, outDir, { chunkFileNames = '[name].js', banner, define } = {}) => ({
  ...common,
  define,
  ssr: { noExternal: true, external: EXTERNAL_PACKAGES },
  build: {
    ssr: true,
    outDir,
    emptyOutDir: false,
    target: 'node20',
    minify: false,
    rolldownOptions: {
      input: entry,
      checks,
      output: { format: 'es', entryFileNames: '[name].js', chunkFileNames, banner },
    },
  },
});

/** A single script that runs in a document before the document's own scripts. */
const pageScript = (entry, outDir, name, global, define) => ({
  ...common,
  define,
  publicDir: false,
  build: {
    outDir: `${outDir}/${name}`,
    minify: false,
    lib: { entry, formats: ['iife'], name: global, fileName: () => `${name}.js` },
    rolldownOptions: { checks },
  },
});

/** Returns the modification time of each file in a folder. */
async function writeTimes(dir) {
  const entries = await readdir(dir, { recursive: true, withFileTypes: true }).catch(() => []);
  const files = entries.filter((entry) => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name));
  return new Map(await Promise.all(files.map(async (file) => [file, (await stat(file).catch(() => null))?.mtimeMs])));
}

/**
 * Replaces the files in a folder one by one and deletes outdated files last. An application that was started from the
 * folder may still be reading it, so the folder must never be empty.
 */
async function rebuild(config) {
  const { outDir } = config.build;
  const before = await writeTimes(outDir);
  await build({ ...config, build: { ...config.build, emptyOutDir: false, license: { fileName: LICENCE_LIST } } });
  const after = await writeTimes(outDir);
  const old = [...before.keys()].filter((file) => after.get(file) === before.get(file));
  await Promise.all(old.map((file) => rm(file, { force: true })));
}

/** Each function writes its bundles to separate folders in `outDir`. `define` contains settings for packaged builds. */
export const bundles = (outDir, define) => ({
  ui: () =>
    rebuild({
      configFile: `${root}/vite.config.ts`,
      logLevel: 'warn',
      define,
      build: { outDir: `${outDir}/ui`, rolldownOptions: { checks } },
    }),
  main: () => rebuild(nodeProgram('main/main.ts', `${outDir}/main`, { define })),
  // Also builds the shell's own script for the documents in embedded views.
  bridge: () =>
    Promise.all([
      rebuild(pageScript('bridge/page/bridge.ts', outDir, 'bridge', 'vexelBridge', define)),
      rebuild(pageScript('shell/page/inside/inside.ts', outDir, 'inside', 'vexelInside', define)),
    ]),
});
