// Gives a test a double as a program, bundled from the sources as they are now.
import { createHash } from 'node:crypto';
import { access, chmod, mkdir, readdir, readFile, rename, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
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
export async function bundleDouble(name: 'harness' | 'api'): Promise<string> {
  const folder = join(tmpdir(), 'vexel-doubles');
  const path = join(folder, `${name}-${await fingerprint()}.mjs`);
  if (
    await access(path).then(
      () => true,
      () => false,
    )
  )
    return path;

  const result = await build({
    configFile: false,
    root,
    logLevel: 'warn',
    resolve: { alias: { '@': root } },
    ssr: { noExternal: true },
    build: {
      ssr: true,
      write: false,
      target: 'node20',
      minify: false,
      rolldownOptions: {
        input: `test/doubles/${name}/main.ts`,
        output: { format: 'es', banner: '#!/usr/bin/env node' },
      },
    },
  });
  const output = (Array.isArray(result) ? result[0] : result) as { output: { code?: string }[] };
  // Several test workers may build at once; each moves a whole file into place.
  const fresh = `${path}.${process.pid}`;
  await mkdir(folder, { recursive: true });
  await writeFile(fresh, output.output[0]?.code ?? '');
  await chmod(fresh, 0o755);
  await rename(fresh, path);
  return path;
}
