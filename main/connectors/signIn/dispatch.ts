// Determines how a connector is signed in and out, and in which order: a sign-out waits until the previous sign-in has
// finished its work, and a sign-in waits for the previous sign-out.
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

/** Returns false for a connector that needs no sign-in. */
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

/** Starts checking which of the connectors in this view are signed in. Events report those that are. */
export function verifyConnectors(view: HarnessMcpConfigView, services: SignInServices): void {
  const { connectorAuth } = services;
  connectorAuth.verifyConnected(view);
  connectorAuth.verifyConnectedProbes(new Set(view.servers.map(({ id }) => id)), (serverId) =>
    probeConnector(serverId, services, { skipAuth: true }),
  );
}

/** Unless `skipAuth` is set, the agent lets the user sign in if the server requires it. */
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
 * Signs out after a disconnect, or retries a failed sign-out. Returns false for a connector that has no sign-out. If
 * the agent is still running the connector's server, `serverStopped` must resolve when the server has ended. A server
 * that notices that its sign-in is missing would open the browser for a new one.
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

/** Signs in after a connect, once earlier sign-ins and sign-outs have finished. */
export async function dispatchAuthOnConnect(entry: ConnectorCatalogEntry, services: SignInServices): Promise<void> {
  const { connectorAuth, harnessMcpConfigService } = services;
  if (entry.authMode === 'none') return;
  // Waiting for the earlier work can take as long as the user leaves a keychain prompt open. Without this state, the
  // page would show the previous one in the meantime and offer a second sign-in.
  connectorAuth.emitState(entry.id, { status: 'authenticating' });
  try {
    await connectorAuth.settlement(entry.id);
    await finishSignOut(entry, services);
    // The connector has been disconnected in the meantime. Don't sign in, because no sign-out would follow.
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
