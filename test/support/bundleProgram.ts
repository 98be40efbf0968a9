import { chmod } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('../..', import.meta.url)).replace(/\/$/, '');

/** Bundles a program and returns its path. Loading its modules one by one would add a second to every start. */
export async function bundleProgram(entry: string, folder: string, name: string): Promise<string> {
  const program = `${name}.mjs`;
  // Loaded only when needed: it is slow, and most tests find their programs already built.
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
