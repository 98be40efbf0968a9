// Logs a warning when a change to the MCP file makes a connector's entry invalid, because no screen lets the user edit
// it.
import type { HarnessMcpServerView } from '@/shared/mcp/config';
import {
  describeUnsupportedHarnessMcpServer,
  type HarnessMcpServerKind,
  isConnectorManagedServerId,
} from '@/shared/mcp/servers';

export function createUnsupportedConnectorFlipWatch() {
  let kinds = new Map<string, HarnessMcpServerKind>();
  return {
    observe(servers: readonly HarnessMcpServerView[]): void {
      const managed = servers.filter(({ id }) => isConnectorManagedServerId(id));
      for (const { id, kind, server } of managed) {
        const before = kinds.get(id);
        if (kind !== 'unsupported' || before === undefined || before === kind) continue;
        console.warn(
          `[mcp] connector server "${id}" flipped from "${before}" to "unsupported" after an mcp.json change: ` +
            `${describeUnsupportedHarnessMcpServer(server)} ` +
            'It can no longer be probed. Check the saved entry in the harness mcp.json.',
        );
      }
      kinds = new Map(managed.map(({ id, kind }) => [id, kind]));
    },
  };
}
