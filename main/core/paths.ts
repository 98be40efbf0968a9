// The path table of this process. The environment may move it until it is first asked.
import os from 'node:os';
import path from 'node:path';
import { createPathTable, resolveBaseDirs } from '@/shared/constants/paths';

export const desktopPaths = createPathTable(() => {
  const dirs = resolveBaseDirs(os.homedir(), process.env);
  return { ...dirs, dataDir: path.resolve(dirs.dataDir) };
});
