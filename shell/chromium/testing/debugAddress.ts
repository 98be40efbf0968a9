// Where a browser listens that was started with the debugging port 0. It looks for a free port itself: any that was
// chosen before its start can be taken by then.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/** Nothing until it listens. What an earlier browser has left there leads nowhere, since each has a path of its own. */
export function debugAddress(profileDir: string): string | undefined {
  const file = join(profileDir, 'DevToolsActivePort');
  const [port, path] = existsSync(file) ? readFileSync(file, 'utf8').split('\n') : [];
  return path && `ws://127.0.0.1:${port}${path}`;
}
