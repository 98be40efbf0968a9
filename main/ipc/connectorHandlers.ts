// The connectors of the catalog. Signing in and out continues after the operation has returned, and an event reports
// the result.
import { z } from 'zod';
import type { OperationName } from '@/bridge/operations';
import { type ConnectorCatalogEntry, getConnectorCatalog } from '@/main/connectors/catalog/catalog';
import { connectConnector, disconnectConnector } from '@/main/connectors/connectorOperations';
import {
  dispatchAuthForConnector,
  dispatchAuthOnConnect,
  dispatchForgetForConnector,
} from '@/main/connectors/signIn/dispatch';
import { SharedRuns } from '@/main/core/sharedRuns';
import type { ConnectorCatalogView, ConnectorOperationResult } from '@/shared/mcp/connectors';
import { type Handlers, InvalidIpcPayloadError, on } from './registerHandler';
import type { IpcServices } from './services';

const connectorSchema = z.object({ id: z.string().min(1).max(256) });

/** Omits the fields that only the main process needs. */
function toConnectorView(entry: ConnectorCatalogEntry): ConnectorCatalogView {
  const { id, name, tagline, description, setupNote, brandColor, serverId, authMode } = entry;
  const hasAuthCommand = authMode === 'harness-managed' || !!entry.authCommand;
  return { id, name, tagline, description, setupNote, brandColor, serverId, authMode, hasAuthCommand };
}

function requestedEntry(operation: OperationName, id: string): ConnectorCatalogEntry {
  const entry = getConnectorCatalog().find((one) => one.id === id);
  if (!entry) throw new InvalidIpcPayloadError(operation, [`unknown connector id: ${id}`]);
  return entry;
}

export function connectorHandlers(services: IpcServices): Handlers {
  const { connectorAuth } = services;
  /** The first connection takes minutes. If the page is reloaded and requests it again, it joins the running one. */
  const connecting = new SharedRuns<ConnectorOperationResult>();
  async function connect(entry: ConnectorCatalogEntry): Promise<ConnectorOperationResult> {
    const refuse = (issue: string) => new InvalidIpcPayloadError('connectConnector', [issue]);
    const result = await connectConnector(entry, services, refuse);
    if (result.status === 'applied') void dispatchAuthOnConnect(entry, services);
    return result;
  }
  return {
    getConnectorCatalog: () => getConnectorCatalog().map(toConnectorView),
    connectConnector: on(connectorSchema, ({ id }) => {
      const entry = requestedEntry('connectConnector', id);
      return connecting.join(entry.id, () => connect(entry));
    }),
    disconnectConnector: on(connectorSchema, async ({ id }) => {
      const entry = requestedEntry('disconnectConnector', id);
      const result = await disconnectConnector(entry, services);
      if (result.status === 'applied') {
        connectorAuth.cancel(entry.id);
        const serverStopped = result.reload.status === 'busy' ? services.acpHandler.nextStop() : undefined;
        dispatchForgetForConnector(entry, services, serverStopped);
      }
      return result;
    }),
    retryConnectorForget: on(connectorSchema, ({ id }) => {
      const entry = requestedEntry('retryConnectorForget', id);
      if (dispatchForgetForConnector(entry, services)) return { status: 'dispatched' as const };
      throw new InvalidIpcPayloadError('retryConnectorForget', [`connector "${entry.id}" has no forget command`]);
    }),
    runConnectorAuth: on(connectorSchema, ({ id }) => {
      const entry = requestedEntry('runConnectorAuth', id);
      if (dispatchAuthForConnector(entry, services)) return { status: 'dispatched' as const };
      throw new InvalidIpcPayloadError('runConnectorAuth', [`connector "${entry.id}" has no auth command`]);
    }),
  };
}
