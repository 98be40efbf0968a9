// Bundles a test double from its current sources, so that tests can run it.
import { createHash, randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { bundleProgram } from '../support/bundleProgram';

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

/** Calculated only once, because many tests start a double in each of their cases. */
let fingerprint: string | undefined;

/** Returns the path of an executable. It is built only if the sources have changed. */
export async function bundleDouble(
  name: 'harness' | 'api' | 'mcp' | 'connectors' | 'feed' | 'ingest' | 'workspace',
): Promise<string> {
  // In this folder, the programs can load the native libraries, which can't be bundled. Other users can't write to it.
  const folder = join(root, 'node_modules/.cache/doubles', `${name}-${(fingerprint ??= readFingerprint())}`);
  const program = join(folder, `${name}.mjs`);
  if (existsSync(folder)) return program;

  // Several test workers may build at the same time. The first to finish moves its complete folder into place.
  const fresh = `${folder}.${randomUUID()}`;
  await bundleProgram(`test/doubles/${name}/main.ts`, fresh, name);
  await rename(fresh, folder).catch(() => rm(fresh, { recursive: true }));
  return program;
}
