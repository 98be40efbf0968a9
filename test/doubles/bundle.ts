// Gives a test a double as a program, bundled from the sources as they are now.
import { createHash, randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { chmod, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('../..', import.meta.url)).replace(/\/$/, '');

function readFingerprint(): string {
  const hash = createHash('sha256');
  for (const folder of ['test/doubles', 'shared']) {
    for (const name of readdirSync(join(root, folder), { recursive: true, encoding: 'utf8' }).sort()) {
      if (name.endsWith('.ts') && !name.endsWith('.test.ts')) hash.update(readFileSync(join(root, folder, name)));
    }
  }
  return hash.digest('hex').slice(0, 16);
}

/** Read once, since many tests start a double for each of their cases. */
let fingerprint: string | undefined;

/** The path of an executable, built only when the sources have changed. */
export async function bundleDouble(
  name: 'harness' | 'api' | 'mcp' | 'connectors' | 'feed' | 'ingest' | 'workspace',
): Promise<string> {
  // There they find the libraries with native halves, which cannot be bundled, and no other user's programs lie there.
  const folder = join(root, 'node_modules/.cache/doubles', `${name}-${(fingerprint ??= readFingerprint())}`);
  const program = `${name}.mjs`;
  if (existsSync(folder)) return join(folder, program);

  // Several test workers may build at once; the first to end moves its whole folder into place.
  const fresh = `${folder}.${randomUUID()}`;
  // It takes long to load, and is seldom needed.
  const { build } = await import('vite');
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
