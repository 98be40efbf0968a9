// Builds the page, from ui/ into dist/ui/. The other programs are built by scripts/build.mjs.
import { fileURLToPath } from 'node:url';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

const root = fileURLToPath(new URL('.', import.meta.url)).replace(/\/$/, '');

/**
 * Has the two fonts on their way before the first text is drawn, so that no text changes its shape. In the head they
 * would hold up the first paint, which needs none.
 */
const preloadFonts = (): Plugin => ({
  name: 'preload-fonts',
  transformIndexHtml: {
    order: 'post',
    handler: (_html, { bundle }) =>
      Object.keys(bundle ?? {})
        .filter((file) => /geist(-mono)?-latin-wght-normal.*\.woff2$/.test(file))
        .map((file) => ({
          tag: 'link',
          attrs: { rel: 'preload', as: 'font', type: 'font/woff2', crossorigin: true, href: `/${file}` },
          injectTo: 'body',
        })),
  },
});

export default defineConfig({
  root: `${root}/ui`,
  plugins: [react(), tailwindcss(), preloadFonts()],
  resolve: { alias: { '@': root } },
  server: { fs: { allow: [root] } },
  build: {
    outDir: `${root}/dist/ui`,
    emptyOutDir: true,
    // The window is always a current Chromium.
    target: 'chrome120',
    modulePreload: { polyfill: false },
    // Every asset stays a file: the page's policy allows few data addresses.
    assetsInlineLimit: 0,
    sourcemap: false,
    chunkSizeWarningLimit: 2000,
  },
});
