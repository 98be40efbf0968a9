// Packages that connectors need at run time. They are installed when they are first needed, each in its own folder.
import { readFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { makePrivateDir } from '@/main/core/privateFiles';
import { SharedRuns } from '@/main/core/sharedRuns';
import { inUserData, resolveNodeExecutable } from '@/main/sessionProvider/process/harnessLaunch';
import type { HarnessMcpServer } from '@/shared/mcp/servers';
import { runInstall } from './runInstall';

export interface ConnectorRuntimeRef {
  /** Name of the runtime's folder. */
  name: string;
  /** The package that must exist after the installation. */
  pkg: string;
  /** Package and version to install. A runtime that was installed from another spec is outdated. */
  spec: string;
}

const MCP_REMOTE_SPEC = 'mcp-remote@0.15.1';
export const ATLASSIAN_RUNTIME: ConnectorRuntimeRef = { name: 'atlassian', pkg: 'mcp-remote', spec: MCP_REMOTE_SPEC };
export const SLACK_RUNTIME: ConnectorRuntimeRef = {
  name: 'slack',
  pkg: 'slack-mcp-server',
  spec: 'slack-mcp-server@1.3.0',
};
const CONNECTOR_RUNTIMES = new Map([
  ['atlassian', ATLASSIAN_RUNTIME],
  ['slack', SLACK_RUNTIME],
]);

/** Contains the installed package and version. This file is written last, so a folder without it is incomplete. */
const CONNECTOR_RUNTIME_MARKER = '.vexel-connector-version';

/** Keyed by the runtime's name. */
const installs = new SharedRuns<string>();
let sequence = 0;

export const runtimeRefFor = (catalogId: string): ConnectorRuntimeRef | undefined => CONNECTOR_RUNTIMES.get(catalogId);

const connectorRuntimeDir = (name: string): string => inUserData('connector-runtime', name);

function isInstalled({ name, spec }: ConnectorRuntimeRef): boolean {
  try {
    return readFileSync(path.join(connectorRuntimeDir(name), CONNECTOR_RUNTIME_MARKER), 'utf8') === spec;
  } catch {
    return false;
  }
}

/** The path of a file in an installed runtime. Never installs anything. */
export function installedEntryPath(ref: ConnectorRuntimeRef, relativeEntry: string): string {
  const dir = connectorRuntimeDir(ref.name);
  if (!isInstalled(ref)) throw new Error(`connector runtime "${ref.name}" is not installed (${dir})`);
  return path.join(dir, 'node_modules', ref.pkg, relativeEntry);
}

export function runtimeMcpConfig(
  ref: ConnectorRuntimeRef,
  relativeEntry: string,
  url: string,
  env: Record<string, string>,
): HarnessMcpServer {
  const runtime = resolveNodeExecutable();
  return {
    command: runtime.command,
    args: [installedEntryPath(ref, relativeEntry), url],
    env: { ...env, ...runtime.env },
  };
}

/** Installs the runtime if necessary, and returns its folder. Simultaneous calls share one installation. */
export async function ensureConnectorRuntime(ref: ConnectorRuntimeRef): Promise<string> {
  const dir = connectorRuntimeDir(ref.name);
  if (isInstalled(ref)) return dir;
  // Don't `await` anything before this. Otherwise a second installation could delete the folder of the first one.
  return installs.join(ref.name, () => installIntoDir(ref, dir));
}

async function installIntoDir({ name, pkg, spec }: ConnectorRuntimeRef, dest: string): Promise<string> {
  await sweepStaleTmpDirs(name);
  const temporary = `${dest}.tmp-${process.pid}-${++sequence}`;
  try {
    await makePrivateDir(temporary);
    await runInstall(temporary, { spec, cacheDir: inUserData('npm-cache-connector') });
    await fs.access(path.join(temporary, 'node_modules', pkg)).catch(() => {
      throw new Error(`connector runtime install produced no ${pkg} tree`);
    });
    await fs.writeFile(path.join(temporary, CONNECTOR_RUNTIME_MARKER), spec);
    await fs.rm(dest, { recursive: true, force: true });
    await fs.rename(temporary, dest);
    return dest;
  } catch (error) {
    // If this fails, the next installation deletes the folder.
    await fs.rm(temporary, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
}

/** Deletes the remains of installations that were interrupted when the application exited. */
async function sweepStaleTmpDirs(name: string): Promise<void> {
  const root = path.dirname(connectorRuntimeDir(name));
  const entries = await fs.readdir(root).catch(() => []);
  const stale = entries.filter((entry) => entry.startsWith(`${name}.tmp-`));
  await Promise.all(stale.map((entry) => fs.rm(path.join(root, entry), { recursive: true, force: true })));
}
