// The agent's MCP servers: their configuration file, the restart that applies changes, and connection tests through the
// agent.
import { z } from 'zod';
import { reloadHarness } from '@/main/connectors/harnessReload';
import { mergeServerConfig } from '@/main/connectors/mergeServerConfig';
import { verifyConnectors } from '@/main/connectors/signIn/dispatch';
import { errorMessage } from '@/main/core/errors';
import { ACP_CONNECTION_CLOSED_ERROR, isConnectionClosedMessage } from '@/shared/acp/connectionClosed';
import { harnessMcpChangeSchema } from '@/shared/mcp/config';
import {
  harnessMcpSafeIdSchema,
  harnessMcpServerEnvelopeSchema,
  isSupportedHarnessMcpServer,
} from '@/shared/mcp/servers';
import { type Handlers, InvalidIpcPayloadError, on } from './registerHandler';
import type { IpcServices } from './services';

const applySchema = z.object({ baseRevision: z.string().nullable(), changes: z.array(harnessMcpChangeSchema) });
const reloadSchema = z.object({ force: z.boolean().optional(), endProbes: z.boolean().optional() });
const actionSchema = z.object({ action: z.literal('authenticate'), serverId: z.string().min(1) });
const probeSchema = z.object({
  serverId: harnessMcpSafeIdSchema,
  server: harnessMcpServerEnvelopeSchema,
  skipAuth: z.boolean().optional(),
});

const UNSUPPORTED_SHAPE = 'server must have either a non-empty `command` (stdio) or a `url` (url), not both';

const isAcpConnectionClosedError = (error: unknown): boolean => isConnectionClosedMessage(errorMessage(error));

export function mcpHandlers(services: IpcServices): Handlers {
  const { harnessMcpConfigService: config, acpHandler } = services;
  return {
    getHarnessMcpConfig: async () => {
      const view = await config.getConfig();
      verifyConnectors(view, services);
      return view;
    },
    detectLegacyMcpConnectors: () => config.detectLegacyMcpConnectors(),
    applyHarnessMcpChanges: on(applySchema, (input) => {
      const unsupported = input.changes.find(
        (change) => change.op !== 'remove' && !isSupportedHarnessMcpServer(change.server),
      );
      if (unsupported) {
        const issue = `change for server "${unsupported.id}": ${UNSUPPORTED_SHAPE}`;
        throw new InvalidIpcPayloadError('applyHarnessMcpChanges', [issue]);
      }
      return config.applyChanges(input);
    }),
    reloadHarnessForMcpChanges: on(reloadSchema, (request) => reloadHarness(services, request)),
    revealHarnessMcpConfig: () => config.revealConfigFile(),
    // Takes as long as the user needs in the browser; a forced restart ends an abandoned sign-in.
    runHarnessMcpAction: on(actionSchema, async ({ serverId }) => {
      const raw = await config.getRawServer(serverId);
      if (!isSupportedHarnessMcpServer(raw)) {
        const issue = `authenticate: server "${serverId}" not found in mcp.json or has an unsupported shape`;
        throw new InvalidIpcPayloadError('runHarnessMcpAction', [issue]);
      }
      try {
        await acpHandler.probeMcpServer(raw, serverId, false);
        return { status: 'dispatched' as const };
      } catch (error) {
        if (isAcpConnectionClosedError(error)) return { status: 'no-session' as const };
        throw error;
      }
    }),
    probeMcpServer: on(probeSchema, async ({ serverId, server, skipAuth }) => {
      const merged = mergeServerConfig(server, await config.getRawServer(serverId));
      if (!isSupportedHarnessMcpServer(merged)) throw new InvalidIpcPayloadError('probeMcpServer', [UNSUPPORTED_SHAPE]);
      try {
        return await acpHandler.probeMcpServer(merged, serverId, skipAuth);
      } catch (error) {
        if (isAcpConnectionClosedError(error))
          return { tools: [], needsAuth: false, error: ACP_CONNECTION_CLOSED_ERROR };
        throw error;
      }
    }),
    getAcpReadiness: () => acpHandler.isReady(),
  };
}
