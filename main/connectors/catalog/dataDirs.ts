// The folders in which connectors store their credentials. Each connector has its own, which is deleted on sign-out.
import os from 'node:os';
import path from 'node:path';
import { desktopPaths } from '@/main/core/paths';
import { isContainedPath } from '../skills/skillGuards';

export const GOOGLE_DATA_DIR_ENV = 'VEXEL_DESKTOP_GOOGLE_WORKSPACE_DATA_DIR';

/**
 * Always returns a separate folder for the connector, even inside a folder that the user has configured, so that a
 * sign-out deletes nothing else.
 */
const resolveConnectorDataDir = (name: string, overrideEnv: string): string =>
  path.resolve(process.env[overrideEnv] || path.join(desktopPaths.dataDir(), 'connectors'), name);

export const atlassianDataDir = (): string => resolveConnectorDataDir('atlassian', 'VEXEL_DESKTOP_ATLASSIAN_DATA_DIR');

/** Environment for programs that store the sign-in in this folder. */
export const atlassianEnv = () => ({ MCP_REMOTE_CONFIG_DIR: atlassianDataDir() });

export const googleDataDir = (catalogId: string): string => resolveConnectorDataDir(catalogId, GOOGLE_DATA_DIR_ENV);

export function assertDeletableConnectorDataDir(dir: string): void {
  const resolved = path.resolve(dir);
  const home = os.homedir();
  if (resolved === path.parse(resolved).root || path.relative(resolved, home) === '' || isContainedPath(resolved, home))
    throw new Error(`refusing to forget "${resolved}": not a connector data directory`);
}
