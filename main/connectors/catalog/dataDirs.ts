// Where connectors keep their credentials: a folder for each, which its sign-out deletes.
import os from 'node:os';
import path from 'node:path';
import { desktopPaths } from '@/main/core/paths';
import { isContainedPath } from '../skills/skillGuards';

export const GOOGLE_DATA_DIR_ENV = 'VEXEL_DESKTOP_GOOGLE_WORKSPACE_DATA_DIR';

/** Always a folder of the connector's own, also below one that the user names, so that a sign-out takes nothing else. */
const resolveConnectorDataDir = (name: string, overrideEnv: string): string =>
  path.resolve(process.env[overrideEnv] || path.join(desktopPaths.dataDir(), 'connectors'), name);

export const atlassianDataDir = (): string => resolveConnectorDataDir('atlassian', 'VEXEL_DESKTOP_ATLASSIAN_DATA_DIR');

/** For the programs that keep the sign-in there. */
export const atlassianEnv = () => ({ MCP_REMOTE_CONFIG_DIR: atlassianDataDir() });

export const googleDataDir = (catalogId: string): string => resolveConnectorDataDir(catalogId, GOOGLE_DATA_DIR_ENV);

export function assertDeletableConnectorDataDir(dir: string): void {
  const resolved = path.resolve(dir);
  const home = os.homedir();
  if (resolved === path.parse(resolved).root || path.relative(resolved, home) === '' || isContainedPath(resolved, home))
    throw new Error(`refusing to forget "${resolved}": not a connector data directory`);
}
