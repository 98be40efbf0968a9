// Updates the connectors in the background after each startup: rewrites an Atlassian entry that an earlier version
// wrote or that points to a moved installation, and makes the skills folder match the connectors in the agent's MCP
// configuration.
import { existsSync } from 'node:fs';
import path from 'node:path';
import type { Emit } from '@/bridge/events';
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { resolveNodeExecutable } from '@/main/sessionProvider/process/harnessLaunch';
import type { HarnessMcpConfigView, HarnessMcpServerView } from '@/shared/mcp/config';
import { connectorId, connectorServerId, isHarnessStdioServer } from '@/shared/mcp/servers';
import { getConnectorCatalog } from './catalog/catalog';
import { buildConnectorServer } from './catalog/connectorServer';
import { installConnectorSkills, uninstallConnectorSkills } from './catalog/connectorSkills';
import type { HarnessMcpConfigService } from './mcpConfig/configService';

const log = createLogger('harnessMcp');

const ATLASSIAN_ID = 'atlassian';

interface ConnectorStartupDeps {
  emit: Emit;
  config: HarnessMcpConfigService;
  reloadHarness(): Promise<unknown>;
  skillsDir: string;
}

/** Never rejects. Can take minutes if a program has to be installed. */
export async function refreshConnectorsOnStartup({
  emit,
  config,
  reloadHarness,
  skillsDir,
}: ConnectorStartupDeps): Promise<void> {
  try {
    const migrated = await migrateAtlassianServer(config);
    if (migrated) {
      emit({ type: 'harnessMcpConfigChanged', view: migrated });
      await reloadHarness();
    }
    refreshConnectorSkillsIfEnabled(await config.getConfig(), skillsDir);
  } catch (error) {
    log.warn(`connector startup refresh failed: ${loggedMessage(error)}`);
  }
}

/**
 * In earlier versions, npx downloaded the server each time the agent started. An entry is also outdated if the user has
 * moved the application, because it then names a program in the old folder.
 */
function isOutdatedAtlassianServer({ id, server }: HarnessMcpServerView): boolean {
  if (id !== connectorId(ATLASSIAN_ID) || !isHarnessStdioServer(server)) return false;
  const isGone = path.isAbsolute(server.command) && !existsSync(server.command);
  if (isGone && server.command !== resolveNodeExecutable().command) return true;
  const args: unknown[] = Array.isArray(server.args) ? server.args : [];
  const [first] = args;
  const runsNpx =
    /(^|[\\/])npx(\.cmd)?$/.test(server.command) || (typeof first === 'string' && /[\\/]npx-cli\.js$/.test(first));
  return runsNpx && args.some((arg) => typeof arg === 'string' && /^mcp-remote($|@)/.test(arg));
}

/** Returns the updated configuration, or undefined if nothing has changed. */
async function migrateAtlassianServer(config: HarnessMcpConfigService): Promise<HarnessMcpConfigView | undefined> {
  if (!(await config.getConfig()).servers.some(isOutdatedAtlassianServer)) return undefined;
  try {
    const entry = getConnectorCatalog().find(({ id }) => id === ATLASSIAN_ID);
    if (!entry) throw new Error('Atlassian catalog entry is missing');
    const server = await buildConnectorServer(entry);
    // This can take minutes, so the user may have changed the file in the meantime.
    const { revision, servers } = await config.getConfig();
    const legacy = servers.find(isOutdatedAtlassianServer);
    if (!legacy) return undefined;
    // Keep the environment variables that the user has set, and add the missing ones. One of them names the folder for
    // the sign-in: without it, a sign-out would not find the sign-in.
    const isSet = (wanted: string) => legacy.env?.some(({ name, hasStoredValue }) => name === wanted && hasStoredValue);
    const env = Object.entries(server.env ?? {})
      .filter(([name]) => !isSet(name))
      .map(([name, replacement]) => ({ name, hasStoredValue: false, replacement }));
    const result = await config.applyChanges({
      baseRevision: revision,
      changes: [{ op: 'update', id: legacy.id, server, env }],
    });
    if (result.status === 'applied') return result.view;
    const reason = result.status === 'error' ? `: ${result.error}` : '';
    log.warn(`Atlassian runtime migration skipped (${result.status})${reason}`);
  } catch (error) {
    log.warn(`Atlassian runtime migration failed: ${loggedMessage(error)}`);
  }
  return undefined;
}

function refreshConnectorSkillsIfEnabled({ servers, error }: HarnessMcpConfigView, skillsDir: string): void {
  if (error) {
    log.warn(`connector skill refresh skipped: ${error}`);
    return;
  }
  for (const entry of getConnectorCatalog()) {
    if (!entry.skillsBundle) continue;
    try {
      if (servers.some(({ id }) => id === connectorServerId(entry))) installConnectorSkills(entry, skillsDir);
      else uninstallConnectorSkills(entry, skillsDir);
    } catch (failure) {
      log.warn(`${entry.id} skill refresh failed: ${loggedMessage(failure)}`);
    }
  }
}
