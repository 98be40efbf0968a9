// Which way a connector is signed in and out, and in which order: a sign-out waits for the work of the sign-in before
// it, and a sign-in for the sign-out before it.
import type { ConfigManager } from '@/main/core/config/configManager';
import { errorMessage, loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import type { ProbeMcpServerResult } from '@/shared/acp/results';
import type { HarnessMcpConfigView } from '@/shared/mcp/config';
import { connectorServerId, isSupportedHarnessMcpServer } from '@/shared/mcp/servers';
import { harnessForgetGrantCommand } from '../catalog/authCommands';
import type { ConnectorCatalogEntry } from '../catalog/catalog';
import type { HarnessMcpConfigService } from '../mcpConfig/configService';
import type { ConnectorAuthService } from './connectorAuthService';
import type { ConnectorForgetService, ForgetEntry } from './connectorForgetService';

const log = createLogger('connectors');

export interface SignInServices {
  connectorAuth: ConnectorAuthService;
  connectorForget: ConnectorForgetService;
  acpHandler: Pick<AcpHandler, 'probeMcpServer'>;
  harnessMcpConfigService: Pick<HarnessMcpConfigService, 'getRawServer'>;
  configManager: Pick<ConfigManager, 'executablePath'>;
}

/** False for a connector that needs no sign-in. */
export function dispatchAuthForConnector(entry: ConnectorCatalogEntry, services: SignInServices): boolean {
  const { connectorAuth } = services;
  const { id, authMode, authCommand } = entry;
  if (authMode === 'harness-managed') {
    connectorAuth.dispatchProbe(id, () => probeConnector(connectorServerId(entry), services, { skipAuth: false }));
    return true;
  }
  if (authMode !== 'server-managed' || !authCommand) return false;
  connectorAuth.dispatch({ id, authCommand });
  return true;
}

/** Begins to learn which of the connectors in this view are signed in; the page hears of those that are. */
export function verifyConnectors(view: HarnessMcpConfigView, services: SignInServices): void {
  const { connectorAuth } = services;
  connectorAuth.verifyConnected(view);
  connectorAuth.verifyConnectedProbes(new Set(view.servers.map(({ id }) => id)), (serverId) =>
    probeConnector(serverId, services, { skipAuth: true }),
  );
}

/** Unless `skipAuth` is set, the harness lets the user sign in where the server asks for it. */
async function probeConnector(
  serverId: string,
  { harnessMcpConfigService, acpHandler }: SignInServices,
  { skipAuth }: { skipAuth: boolean },
): Promise<ProbeMcpServerResult> {
  const raw = await harnessMcpConfigService.getRawServer(serverId);
  if (isSupportedHarnessMcpServer(raw)) return acpHandler.probeMcpServer(raw, serverId, skipAuth);
  throw new Error(`server "${serverId}" not found in mcp.json or has an unsupported shape`);
}

function resolveForgetDispatch(
  entry: ConnectorCatalogEntry,
  { configManager }: SignInServices,
): ForgetEntry | undefined {
  const { id, authMode, forgetCommand } = entry;
  if (forgetCommand) return { id, forgetCommand };
  if (authMode !== 'harness-managed') return undefined;
  return { id, forgetCommand: () => harnessForgetGrantCommand(connectorServerId(entry), configManager.executablePath) };
}

/**
 * After a disconnect, and to try a failed sign-out again. False for a connector that has none. `serverStopped` is for
 * a harness that still runs the connector's server: without its sign-in, that would open the browser for a new one.
 */
export function dispatchForgetForConnector(
  entry: ConnectorCatalogEntry,
  services: SignInServices,
  serverStopped?: Promise<void>,
): boolean {
  const { connectorAuth, connectorForget } = services;
  const signOut = resolveForgetDispatch(entry, services);
  if (!signOut) return false;
  connectorAuth.invalidateVerify(entry.id);
  void connectorForget.run(signOut, Promise.all([connectorAuth.settlement(entry.id), serverStopped]));
  return true;
}

/** After a connect: signs in, once nothing of the connector's past is left. */
export async function dispatchAuthOnConnect(entry: ConnectorCatalogEntry, services: SignInServices): Promise<void> {
  const { connectorAuth, harnessMcpConfigService } = services;
  if (entry.authMode === 'none') return;
  // What waits below can take as long as the user leaves a keychain's question open. Until then the page would show how
  // the connector stood before, and offer to begin a second sign-in.
  connectorAuth.emitState(entry.id, { status: 'authenticating' });
  try {
    await connectorAuth.settlement(entry.id);
    await finishSignOut(entry, services);
    // Disconnected again meanwhile: nobody wants this sign-in any more, and no sign-out would follow it.
    if (!(await harnessMcpConfigService.getRawServer(connectorServerId(entry)))) return;
    dispatchAuthForConnector(entry, services);
  } catch (error) {
    log.warn(`no sign-in dispatch for ${entry.id}: ${loggedMessage(error)}`);
    connectorAuth.emitState(entry.id, { status: 'failed', error: errorMessage(error) });
  }
}

async function finishSignOut(entry: ConnectorCatalogEntry, services: SignInServices): Promise<void> {
  const { connectorForget } = services;
  const signOut = resolveForgetDispatch(entry, services);
  if (!signOut) return;
  if (connectorForget.isInFlight(entry.id)) await connectorForget.run(signOut);
  if (connectorForget.lastOutcome(entry.id) === 'failed') await connectorForget.run(signOut);
}
