// The bundles that the application consists of. A checkout runs them from dist/, a packaged build from its own folder.
import { fileURLToPath } from 'node:url';
import { build } from 'vite';

export const root = fileURLToPath(new URL('..', import.meta.url)).replace(/\/$/, '');

/** They find their own native halves beside them, so no bundle holds them. */
export const EXTERNAL_PACKAGES = ['@parcel/watcher', '@sentry/node-cpu-profiler', '@lydell/node-pty', 'ssh2'];

/** On a busy machine the first start would begin with tables of which plugin took how long. */
const checks = { bundlerTimings: false };

const common = { configFile: false, root, logLevel: 'warn', resolve: { alias: { '@': root } } };

export const nodeProgram = (
  entry,
  outDir,
  { chunkFileNames = '[name].js', banner, define, emptyOutDir = false } = {},
) => ({
  ...common,
  define,
  ssr: { noExternal: true, external: EXTERNAL_PACKAGES },
  build: {
    ssr: true,
    outDir,
    emptyOutDir,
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
    emptyOutDir: true,
    minify: false,
    lib: { entry, formats: ['iife'], name: global, fileName: () => `${name}.js` },
    rolldownOptions: { checks },
  },
});

/** Each puts its bundles into folders of their own in `outDir`; `define` is what the packaging tools tell them. */
export const bundles = (outDir, define) => ({
  ui: () =>
    build({
      configFile: `${root}/vite.config.ts`,
      logLevel: 'warn',
      define,
      build: { outDir: `${outDir}/ui`, emptyOutDir: true, rolldownOptions: { checks } },
    }),
  main: () => build(nodeProgram('main/main.ts', `${outDir}/main`, { define, emptyOutDir: true })),
  // Into one target: the page and the embedded views are drawn by one shell.
  bridge: () =>
    Promise.all([
      build(pageScript('bridge/page/bridge.ts', outDir, 'bridge', 'vexelBridge', define)),
      build(pageScript('shell/page/inside/inside.ts', outDir, 'inside', 'vexelInside', define)),
    ]),
});
