// Creates a connector's entry for the agent's MCP configuration, and installs what its server needs.
import { existsSync } from 'node:fs';
import path from 'node:path';
import { resolveMcpServerPath, resolveNodeExecutable } from '@/main/sessionProvider/process/harnessLaunch';
import type { HarnessMcpServer } from '@/shared/mcp/servers';
import { ensureConnectorRuntime, runtimeRefFor } from '../runtimes/connectorRuntimes';
import type { ConnectorCatalogEntry } from './catalog';
import { DEFAULT_SERVER_ENTRY } from './programs';

/** The first call installs the connector's runtime, which can take minutes. */
export async function buildConnectorServer(
  entry: ConnectorCatalogEntry,
  invalidEntryError: (message: string) => Error = (message) => new Error(message),
): Promise<HarnessMcpServer> {
  const program = entry.programPath?.();
  // Check this first, so that nothing is installed for a connector that can't start.
  if (program && !existsSync(program))
    throw new Error(`${entry.name} needs a program that isn't included in this installation: ${program}`);
  const runtime = runtimeRefFor(entry.id);
  if (runtime) await ensureConnectorRuntime(runtime);
  return { ...baseServer(entry, invalidEntryError), ...entry.mcpOptions };
}

function baseServer(entry: ConnectorCatalogEntry, invalidEntryError: (message: string) => Error): HarnessMcpServer {
  const { id, mcpConfig, mcpServerRef, serverEntryPath = DEFAULT_SERVER_ENTRY, env } = entry;
  if (mcpConfig) return typeof mcpConfig === 'function' ? mcpConfig() : mcpConfig;
  if (!mcpServerRef) throw invalidEntryError(`catalog entry "${id}" has neither mcpConfig nor mcpServerRef`);
  const runtime = resolveNodeExecutable();
  return {
    command: runtime.command,
    args: [path.join(resolveMcpServerPath(mcpServerRef), serverEntryPath)],
    env: { ...runtime.env, ...env?.() },
  };
}
