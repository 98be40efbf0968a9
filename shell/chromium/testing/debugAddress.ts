// Finds the address of a browser that was started with debugging port 0, which makes it choose a free port itself. A
// port that is chosen before the start could be in use by then.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Returns `undefined` until the browser listens. The address of an earlier browser doesn't work, because each one has
 * its own path.
 */
export function debugAddress(profileDir: string): string | undefined {
  const file = join(profileDir, 'DevToolsActivePort');
  const [port, path] = existsSync(file) ? readFileSync(file, 'utf8').split('\n') : [];
  return path && `ws://127.0.0.1:${port}${path}`;
}
