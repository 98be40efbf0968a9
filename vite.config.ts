// Builds the page from ui/. scripts/bundles.mjs sets the output folder and builds the other programs.
import { cp, readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

const root = fileURLToPath(new URL('.', import.meta.url)).replace(/\/$/, '');

const PAGE = `${root}/ui/index.html`;
const DIAGRAM_FRAME = `${root}/ui/components/markdown/mermaid/frame/mermaid-frame.html`;

/**
 * Loads the two fonts before the first text is drawn, so that no text changes its shape. The links are in the body,
 * because in the head they would delay the first paint, which needs no fonts.
 */
const preloadFonts = (): Plugin => ({
  name: 'preload-fonts',
  transformIndexHtml: {
    order: 'post',
    handler: (_html, { bundle, filename }) =>
      Object.keys((filename === PAGE && bundle) || {})
        .filter((file) => /geist(-mono)?-latin-wght-normal.*\.woff2$/.test(file))
        .map((file) => ({
          tag: 'link',
          attrs: { rel: 'preload', as: 'font', type: 'font/woff2', crossorigin: true, href: `/${file}` },
          injectTo: 'body',
        })),
  },
});

/** Keeps only the characters of the emoji list. The rest would add an eighth to what the page loads at startup. */
const slimEmojis = (): Plugin => ({
  name: 'slim-emojis',
  load: {
    filter: { id: /emojilib\/index\.js$/ },
    handler: async (id) => {
      const emojis = JSON.parse(await readFile(id.replace('index.js', 'emojis.json'), 'utf8'));
      const lib = JSON.stringify(emojis, (key, value) => (value.char ? { char: value.char } : value));
      return `export default { lib: JSON.parse(${JSON.stringify(lib)}) };`;
    },
  },
});

/**
 * The sandboxed frame loads its scripts with the origin "null", which the development server has to accept. Any web
 * page can have that origin too. So the server accepts it only for scripts, which another page could run but not read.
 */
const serveSandboxedFrame = (): Plugin => ({
  name: 'serve-sandboxed-frame',
  configureServer({ middlewares }) {
    middlewares.use(({ headers, url = '' }, response, next) => {
      const isPlainScript =
        headers['sec-fetch-dest'] === 'script' && /^(?:[^?]+\.(?:m?js|ts)|\/@[\w/-]+)(?:\?[tv]=\w+)?$/.test(url);
      if (headers.origin === 'null' && isPlainScript) response.setHeader('access-control-allow-origin', 'null');
      next();
    });
  },
});

/** The PDF library loads these files itself when it needs them: fonts, colours, encodings and decoders. */
const PDF_FOLDERS = ['cmaps', 'standard_fonts', 'wasm', 'iccs'];
const PDF_LIBRARY = new URL('node_modules/pdfjs-dist/', import.meta.url);

/** Provides the folders of the PDF library under /pdf/, in the build and on the development server. */
const providePdfFolders = (): Plugin => ({
  name: 'provide-pdf-folders',
  writeBundle: async ({ dir }) => {
    await Promise.all(
      PDF_FOLDERS.map((folder) => cp(new URL(folder, PDF_LIBRARY), `${dir}/pdf/${folder}`, { recursive: true })),
    );
  },
  configureServer({ middlewares }) {
    middlewares.use((request, _response, next) => {
      request.url = request.url?.replace(/^\/pdf\//, `/@fs${PDF_LIBRARY.pathname}`);
      next();
    });
  },
});

interface Modules {
  getModuleInfo(id: string): { importers: string[] } | null;
}

/** Whether a page imports a module statically, directly or through other modules. */
function isLoadedBy(page: string, id: string, modules: Modules, seen = new Set<string>()): boolean {
  if (id === page) return true;
  if (seen.has(id)) return false;
  seen.add(id);
  return modules.getModuleInfo(id)?.importers.some((importer) => isLoadedBy(page, importer, modules, seen)) ?? false;
}

/** Splits the code that startup needs into several files, because the browser compiles files in parallel. */
const START_FILES = [
  {
    // Puts the code that the page and the diagram frame share into a file of its own. Otherwise, the frame would have
    // to load the whole application.
    name: (id: string, modules: Modules) =>
      [PAGE, DIAGRAM_FRAME].every((page) => isLoadedBy(page, id, modules)) ? 'common' : null,
  },
  { name: 'react', test: /node_modules\/(react|react-dom|scheduler)\// },
  { name: 'lexical', test: /node_modules\/(@lexical|lexical)\// },
  { name: 'libraries', test: /node_modules\/(?!.*mermaid)/ },
  { name: 'application', test: /^(?!.*mermaid)/ },
];

/** Requests the style sheet before the scripts, because the first paint needs only the style sheet. */
const stylesFirst = (): Plugin => ({
  name: 'styles-first',
  transformIndexHtml: {
    order: 'post',
    handler: (html) => html.replace(/(<script type="module"[^]*?)(<link rel="stylesheet".*?>\n\s*)/, '$2$1'),
  },
});

export default defineConfig({
  root: `${root}/ui`,
  plugins: [
    react(),
    tailwindcss(),
    preloadFonts(),
    stylesFirst(),
    slimEmojis(),
    serveSandboxedFrame(),
    providePdfFolders(),
  ],
  resolve: { alias: { '@': root } },
  server: { fs: { allow: [root] } },
  build: {
    rolldownOptions: {
      input: { index: PAGE, 'mermaid-frame': DIAGRAM_FRAME },
      output: { codeSplitting: { groups: START_FILES.map((group) => ({ ...group, tags: ['$initial'] })) } },
    },
    // The window always uses a current Chromium.
    target: 'chrome120',
    modulePreload: { polyfill: false },
    // Every asset remains a file, because the page's security policy allows only a few data URLs.
    assetsInlineLimit: 0,
    sourcemap: false,
    chunkSizeWarningLimit: 3200,
  },
});
