// The connectors of the user's organization.
import { z } from 'zod';
import type { OperationName } from '@/bridge/operations';
import { registerHandler, registerPlainHandler, validate } from './registerHandler';
import type { IpcServices } from './services';

const orgConnectorIdSchema = z.object({ id: z.string().min(1) });

export const registerOrgConnectorHandlers = ({
  channels,
  orgConnectors,
  orgConnectorFlows,
}: IpcServices): OperationName[] => [
  registerPlainHandler(channels, 'getOrgConnectors', () => orgConnectors.listOrgConnectors()),
  registerHandler(channels, 'connectOrgConnector', (payload) =>
    orgConnectorFlows.connectOrgConnector(validate('connectOrgConnector', orgConnectorIdSchema, payload).id),
  ),
  registerHandler(channels, 'disconnectOrgConnector', (payload) =>
    orgConnectorFlows.disconnectOrgConnector(validate('disconnectOrgConnector', orgConnectorIdSchema, payload).id),
  ),
];
