// Connecting and disconnecting the organization's connectors. A connect lasts as long as the user needs in the browser,
// and several can run at once.
import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import type { OrgConnectorActionKind } from './orgConnectorView';
import { ORG_CONNECTORS_QUERY_KEY } from './useOrgConnectors';

interface OrgConnectorActionError {
  connectorId: string;
  kind: OrgConnectorActionKind;
  message: string;
}

export function useOrgConnectorActions() {
  const queryClient = useQueryClient();
  const [pending, setPending] = useState<ReadonlyMap<string, OrgConnectorActionKind>>(new Map());
  const [error, setError] = useState<OrgConnectorActionError>();

  async function run(connectorId: string, kind: OrgConnectorActionKind): Promise<void> {
    const fail = (message: string) => setError({ connectorId, kind, message });
    setError(undefined);
    setPending((others) => new Map(others).set(connectorId, kind));
    try {
      const result = await (kind === 'connect' ? ipc.connectOrgConnector : ipc.disconnectOrgConnector)(connectorId);
      if (result.status === 'error') fail(result.message);
    } catch (thrown) {
      fail(errorMessage(thrown));
    }
    setPending((all) => new Map([...all].filter(([id]) => id !== connectorId)));
    void queryClient.invalidateQueries({ queryKey: ORG_CONNECTORS_QUERY_KEY });
  }

  return {
    pending,
    error,
    connect: (id: string) => void run(id, 'connect'),
    disconnect: (id: string) => void run(id, 'disconnect'),
    dismissError: () => setError(undefined),
  };
}
