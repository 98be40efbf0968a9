// The paths that this process uses. Environment variables can change them until they are first read.
import os from 'node:os';
import path from 'node:path';
import { createPathTable, resolveBaseDirs } from '@/shared/constants/paths';

export const desktopPaths = createPathTable(() => {
  const dirs = resolveBaseDirs(os.homedir(), process.env);
  return { ...dirs, dataDir: path.resolve(dirs.dataDir) };
});

/** `VEXEL_USER_DATA_DIR` moves everything, unless the data directory is set separately. Returns the new folder. */
export function applyUserDataOverride(): string | undefined {
  const override = process.env.VEXEL_USER_DATA_DIR;
  if (!override) return undefined;
  const dir = path.resolve(override);
  process.env.VEXEL_DESKTOP_CONFIG_DIR ||= path.join(dir, 'app-data');
  return dir;
}
