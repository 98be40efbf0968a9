// Finds the address of a browser that was started with debugging port 0, so that it chooses a free port itself. A port
// that the test chooses could be in use by the time the browser starts.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Returns `undefined` until a browser has written its address. This may still be the address of an earlier browser,
 * which the new one refuses, because each browser has its own path.
 */
export function debugAddress(profileDir: string): string | undefined {
  const file = join(profileDir, 'DevToolsActivePort');
  const [port, path] = existsSync(file) ? readFileSync(file, 'utf8').split('\n') : [];
  return path && `ws://127.0.0.1:${port}${path}`;
}
