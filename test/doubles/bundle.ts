// Gives a test a double as a program, bundled from the sources as they are now.
import { createHash, randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { chmod, readdir, readFile, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'vite';

const root = fileURLToPath(new URL('../..', import.meta.url)).replace(/\/$/, '');

async function fingerprint(): Promise<string> {
  const hash = createHash('sha256');
  for (const folder of ['test/doubles', 'shared']) {
    for (const name of (await readdir(join(root, folder), { recursive: true })).sort()) {
      if (name.endsWith('.ts') && !name.endsWith('.test.ts')) hash.update(await readFile(join(root, folder, name)));
    }
  }
  return hash.digest('hex').slice(0, 16);
}

/** The path of an executable, built only when the sources have changed. */
export async function bundleDouble(
  name: 'harness' | 'api' | 'mcp' | 'connectors' | 'feed' | 'ingest' | 'workspace',
): Promise<string> {
  // There they find the libraries with native halves, which cannot be bundled, and no other user's programs lie there.
  const folder = join(root, 'node_modules/.cache/doubles', `${name}-${await fingerprint()}`);
  const program = `${name}.mjs`;
  if (existsSync(folder)) return join(folder, program);

  // Several test workers may build at once; the first to end moves its whole folder into place.
  const fresh = `${folder}.${randomUUID()}`;
  await build({
    configFile: false,
    root,
    logLevel: 'warn',
    resolve: { alias: { '@': root } },
    ssr: { noExternal: true, external: ['@lydell/node-pty', 'ssh2'] },
    build: {
      ssr: true,
      outDir: fresh,
      emptyOutDir: false,
      target: 'node20',
      minify: false,
      rolldownOptions: {
        input: `test/doubles/${name}/main.ts`,
        output: { format: 'es', entryFileNames: program, chunkFileNames: '[name].mjs', banner: '#!/usr/bin/env node' },
      },
    },
  });
  await chmod(join(fresh, program), 0o755);
  await rename(fresh, folder).catch(() => rm(fresh, { recursive: true }));
  return join(folder, program);
}
