// Adds a connector from the catalog to the agent's MCP servers, or removes it, together with its skills.
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import type { PlatformHost } from '@/main/core/platformHost';
import type { HarnessMcpChange } from '@/shared/mcp/config';
import type { ConnectorOperationResult } from '@/shared/mcp/connectors';
import { connectorServerId, isSupportedHarnessMcpServer } from '@/shared/mcp/servers';
import type { ConnectorCatalogEntry } from './catalog/catalog';
import { buildConnectorServer } from './catalog/connectorServer';
import { installConnectorSkills, uninstallConnectorSkills } from './catalog/connectorSkills';
import { reloadHarness, type ReloadServices } from './harnessReload';
import type { HarnessMcpConfigService } from './mcpConfig/configService';

const log = createLogger('connectors');

export interface ConnectorServices extends ReloadServices {
  host: Pick<PlatformHost, 'paths'>;
  harnessMcpConfigService: HarnessMcpConfigService;
}

/**
 * `refuse` creates the error that is thrown if the catalog entry doesn't result in a valid server. The first connection
 * can take minutes, because a program may have to be installed.
 */
export async function connectConnector(
  entry: ConnectorCatalogEntry,
  services: ConnectorServices,
  refuse: (issue: string) => Error,
): Promise<ConnectorOperationResult> {
  const server = await buildConnectorServer(entry, refuse);
  if (!isSupportedHarnessMcpServer(server)) {
    throw refuse(
      `connector "${entry.id}": server must have either a non-empty \`command\` (stdio) or a \`url\` (url), not both`,
    );
  }
  return changeConnector({ op: 'add', id: connectorServerId(entry), server }, services, (skillsDir) => {
    warnOnFailure(`connector skill install failed for ${entry.id}`, () => installConnectorSkills(entry, skillsDir));
  });
}

export function disconnectConnector(
  entry: ConnectorCatalogEntry,
  services: ConnectorServices,
): Promise<ConnectorOperationResult> {
  return changeConnector({ op: 'remove', id: connectorServerId(entry) }, services, (skillsDir) => {
    warnOnFailure(`connector skill uninstall failed for ${entry.id}`, () => uninstallConnectorSkills(entry, skillsDir));
  });
}

async function changeConnector(
  change: HarnessMcpChange,
  services: ConnectorServices,
  adaptSkills: (skillsDir: string) => void,
): Promise<ConnectorOperationResult> {
  const config = services.harnessMcpConfigService;
  const { revision } = await config.getConfig();
  const result = await config.applyChanges({ baseRevision: revision, changes: [change] });
  if (result.status === 'error') return result;
  const { status, view } = result;
  if (status === 'conflict') return { status, view };
  adaptSkills(services.host.paths.harnessSkillsDir());
  const reload = await reloadHarness(services);
  // Also send an event, because a page that was reloaded since the request doesn't receive the reply.
  services.emit({ type: 'harnessMcpConfigChanged', view });
  return { status, reload, view };
}

/** Failures are only logged, because the connector's tools work without its skills. */
function warnOnFailure(failure: string, step: () => unknown): void {
  try {
    step();
  } catch (error) {
    log.warn(`${failure}: ${loggedMessage(error)}`);
  }
}
