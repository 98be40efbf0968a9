import { chmod } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('../..', import.meta.url)).replace(/\/$/, '');

/** Bundles a program with its modules into a folder, and gives its path. To load them one by one takes a second a start. */
export async function bundleProgram(entry: string, folder: string, name: string): Promise<string> {
  const program = `${name}.mjs`;
  // It takes long to load, and most tests find their programs built.
  const { build } = await import('vite');
  await build({
    configFile: false,
    root,
    logLevel: 'warn',
    resolve: { alias: { '@': root } },
    ssr: { noExternal: true, external: ['@lydell/node-pty', 'ssh2'] },
    build: {
      ssr: true,
      outDir: folder,
      emptyOutDir: false,
      target: 'node20',
      minify: false,
      rolldownOptions: {
        input: entry,
        output: { format: 'es', entryFileNames: program, chunkFileNames: '[name].mjs', banner: '#!/usr/bin/env node' },
      },
    },
  });
  const file = join(folder, program);
  await chmod(file, 0o755);
  return file;
}
