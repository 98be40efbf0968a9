// The bundles that the application consists of. A checkout runs them from dist/, a packaged build from its own folder.
import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'vite';

export const root = fileURLToPath(new URL('..', import.meta.url)).replace(/\/$/, '');

/** They find their own native halves beside them, so no bundle holds them. */
export const EXTERNAL_PACKAGES = ['@parcel/watcher', '@sentry/node-cpu-profiler', '@lydell/node-pty', 'koffi', 'ssh2'];

/** On a busy machine the first start would begin with tables of which plugin took how long. */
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

/** A single script that runs in a document before the document's own. */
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

/** When each file in a folder was written. */
async function writeTimes(dir) {
  const entries = await readdir(dir, { recursive: true, withFileTypes: true }).catch(() => []);
  const files = entries.filter((entry) => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name));
  return new Map(await Promise.all(files.map(async (file) => [file, (await stat(file).catch(() => null))?.mtimeMs])));
}

/**
 * Replaces a folder's files one by one and deletes the old ones last. An application that was started from the folder
 * may still be reading it, so it is never empty.
 */
async function rebuild(config) {
  const { outDir } = config.build;
  const before = await writeTimes(outDir);
  await build({ ...config, build: { ...config.build, emptyOutDir: false } });
  const after = await writeTimes(outDir);
  const old = [...before.keys()].filter((file) => after.get(file) === before.get(file));
  await Promise.all(old.map((file) => rm(file, { force: true })));
}

/** Each puts its bundles into folders of their own in `outDir`; `define` is what the packaging tools tell them. */
export const bundles = (outDir, define) => ({
  ui: () =>
    rebuild({
      configFile: `${root}/vite.config.ts`,
      logLevel: 'warn',
      define,
      build: { outDir: `${outDir}/ui`, rolldownOptions: { checks } },
    }),
  main: () => rebuild(nodeProgram('main/main.ts', `${outDir}/main`, { define })),
  // Into one target: the page and the embedded views are drawn by one shell.
  bridge: () =>
    Promise.all([
      rebuild(pageScript('bridge/page/bridge.ts', outDir, 'bridge', 'vexelBridge', define)),
      rebuild(pageScript('shell/page/inside/inside.ts', outDir, 'inside', 'vexelInside', define)),
    ]),
});
