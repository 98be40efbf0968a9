// Loads the list of the organization's connectors. Connections can also change elsewhere, so the list is loaded again
// whenever the window receives the focus.
import { useQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import type { OrgConnectorFailure, OrgConnectorSummary } from '@/shared/mcp/connectors';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { queryClient } from '@/ui/foundation/queryClient';

const ORG_CONNECTORS_QUERY_KEY = ['orgConnectors'] as const;

const NO_CONNECTORS: readonly OrgConnectorSummary[] = [];

class OrgConnectorsReadError extends Error {
  override name = 'OrgConnectorsReadError';

  constructor(
    readonly kind: string,
    message: string,
  ) {
    super(message);
  }
}

interface OrgConnectorsRead {
  connectors: readonly OrgConnectorSummary[];
  activationError?: OrgConnectorFailure;
}

async function readOrgConnectors(): Promise<OrgConnectorsRead> {
  const result = await ipc.getOrgConnectors().catch((error: unknown) => {
    throw new OrgConnectorsReadError('unknown', errorMessage(error));
  });
  if (result.status === 'error') throw new OrgConnectorsReadError(result.kind, result.message);
  const { connectors, activationError } = result;
  return { connectors, activationError };
}

export const reloadOrgConnectors = (): void =>
  void queryClient.invalidateQueries({ queryKey: ORG_CONNECTORS_QUERY_KEY });

/** If loading fails, the last rows are kept, unless they belong to another account or organization. */
export function useOrgConnectors(membership: string) {
  const { data, dataUpdatedAt, error, isFetching } = useQuery<OrgConnectorsRead, OrgConnectorsReadError>(
    { queryKey: [...ORG_CONNECTORS_QUERY_KEY, membership], queryFn: readOrgConnectors },
    queryClient,
  );

  useEffect(() => {
    window.addEventListener('focus', reloadOrgConnectors);
    return () => window.removeEventListener('focus', reloadOrgConnectors);
  }, []);

  return {
    connectors: data?.connectors ?? NO_CONNECTORS,
    activationError: data?.activationError,
    error,
    refreshing: isFetching,
    readAt: dataUpdatedAt,
    reload: reloadOrgConnectors,
  };
}
