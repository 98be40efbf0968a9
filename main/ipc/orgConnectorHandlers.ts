// The connectors of the user's organization.
import { z } from 'zod';
import { type Handlers, on } from './registerHandler';
import type { IpcServices } from './services';

const orgConnectorIdSchema = z.object({ id: z.string().min(1) });

export const orgConnectorHandlers = ({ orgConnectors, orgConnectorFlows }: IpcServices): Handlers => ({
  getOrgConnectors: () => orgConnectors.listOrgConnectors(),
  connectOrgConnector: on(orgConnectorIdSchema, ({ id }) => orgConnectorFlows.connectOrgConnector(id)),
  disconnectOrgConnector: on(orgConnectorIdSchema, ({ id }) => orgConnectorFlows.disconnectOrgConnector(id)),
});
