// The user's remote workspaces, read once and shared by all components that show them.
import { useQuery } from '@tanstack/react-query';
import type { RemoteWorkspaceSummary } from '@/shared/types/remoteWorkspaces';
import { errorMessage } from './errorMessage';
import { ipc } from './ipc';
import { queryClient } from './queryClient';

const FRESH_MS = 60_000;

export type RemoteWorkspaceFetchState =
  | { status: 'loading' }
  | { status: 'error'; message: string }
  | { status: 'ready'; workspaces: readonly RemoteWorkspaceSummary[] };

export function useRemoteWorkspaceOptions() {
  const { isFetching, error, data, refetch } = useQuery(
    { queryKey: ['remote-workspaces'], queryFn: () => ipc.listRemoteWorkspaces(), staleTime: FRESH_MS },
    queryClient,
  );
  let fetchState: RemoteWorkspaceFetchState = { status: 'loading' };
  if (!isFetching && error) fetchState = { status: 'error', message: errorMessage(error) };
  else if (!isFetching && data) fetchState = { status: 'ready', workspaces: data };
  return { fetchState, retry: refetch };
}
