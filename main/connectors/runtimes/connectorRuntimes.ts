// Packages that connectors run on and that are installed when first needed, each in a folder of its own.
import { readFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { makePrivateDir } from '@/main/core/privateFiles';
import { SharedRuns } from '@/main/core/sharedRuns';
import { inUserData, resolveNodeExecutable } from '@/main/sessionProvider/process/harnessLaunch';
import type { HarnessMcpServer } from '@/shared/mcp/servers';
import { runInstall } from './runInstall';

export interface ConnectorRuntimeRef {
  /** Its folder's name. */
  name: string;
  /** The package that must be there after the install. */
  pkg: string;
  /** What the installer is asked for; an install for another one is out of date. */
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

/** Written last, and names the package with its version: without it a folder counts for nothing. */
const CONNECTOR_RUNTIME_MARKER = '.vexel-connector-version';

/** By the runtime's name. */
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

/** A file of an installed runtime; never installs one. */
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

/** Gives the runtime's folder. Whoever asks during an install waits for that one. */
export async function ensureConnectorRuntime(ref: ConnectorRuntimeRef): Promise<string> {
  const dir = connectorRuntimeDir(ref.name);
  if (isInstalled(ref)) return dir;
  // Nothing may wait in between: a second install would sweep the first one's folder away.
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
    // What cannot be removed now, the next install sweeps away.
    await fs.rm(temporary, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
}

/** What an end of the application left half installed. */
async function sweepStaleTmpDirs(name: string): Promise<void> {
  const root = path.dirname(connectorRuntimeDir(name));
  const entries = await fs.readdir(root).catch(() => []);
  const stale = entries.filter((entry) => entry.startsWith(`${name}.tmp-`));
  await Promise.all(stale.map((entry) => fs.rm(path.join(root, entry), { recursive: true, force: true })));
}
