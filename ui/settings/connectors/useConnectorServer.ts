// The state of a connector's server: whether it is in the configuration file, and the result of its last probe.
import { useState } from 'react';
import type { HarnessMcpServerView } from '@/shared/mcp/config';
import type { ConnectorAuthState, ConnectorCatalogView } from '@/shared/mcp/connectors';
import { connectorServerId } from '@/shared/mcp/servers';
import { useConnectorStore } from '@/ui/foundation/stores/connectorStore';
import { serverIn, useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';
import { type ServerStatusResult, useServerStatus } from '../mcp/probes/useServerStatus';

const NO_SERVER: Omit<HarnessMcpServerView, 'id'> = { kind: 'unsupported', server: {} };

interface ConnectorServer {
  serverId: string;
  connected: boolean;
  authState: ConnectorAuthState | undefined;
  server: ServerStatusResult;
}

export function useConnectorServer(entry: ConnectorCatalogView): ConnectorServer {
  const serverId = connectorServerId(entry);
  const saved = useHarnessMcpStore(({ view }) => serverIn(view, serverId));
  const authState = useConnectorStore(({ authStates }) => authStates[entry.id]);
  const isSignedIn = authState?.status === 'authenticated';
  // Until the user has signed in, probing a server that manages its own sign-in would open the browser, even though the
  // probe asks it not to.
  const autoProbe = !!saved && saved.kind !== 'unsupported' && (entry.authMode !== 'server-managed' || isSignedIn);

  // Results from before the last sign-in are outdated.
  const [probedFor, setProbedFor] = useState(authState);
  const outdated = autoProbe && isSignedIn && authState !== probedFor;
  const server = useServerStatus(saved ?? { ...NO_SERVER, id: serverId }, {
    autoProbe,
    autoProbeSkipAuth: true,
    outdated,
    onAutoProbeStarted: () => setProbedFor(authState),
  });
  return { serverId, connected: !!saved, authState, server: outdated ? { ...server, status: 'probing' } : server };
}
