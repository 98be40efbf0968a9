// Reads and writes one boolean of the UI-state file.
import { useQuery } from '@tanstack/react-query';
import { useCallback } from 'react';
import type { UiState, UiStateKey } from '@/shared/types/uiState';
import { loggableError } from './errorMessage';
import { ipc } from './ipc';
import { queryClient } from './queryClient';

type FlagKey = { [K in UiStateKey]: UiState[K] extends boolean ? K : never }[UiStateKey];

const QUERY_KEY = ['uiState'];

async function read(): Promise<Partial<UiState>> {
  try {
    return await ipc.getUiState();
  } catch (error) {
    console.error('[useUiState] failed to load state', loggableError(error));
    throw error;
  }
}

export function useUiState(key: FlagKey) {
  // Only the page writes these values, so the last value it set is right even if the file doesn't contain it yet.
  const { data, isPending } = useQuery({ queryKey: QUERY_KEY, queryFn: read, staleTime: Infinity }, queryClient);
  const setValue = useCallback(
    (next: boolean) => {
      queryClient.setQueryData<Partial<UiState>>(QUERY_KEY, (state) => ({ ...state, [key]: next }));
      ipc
        .setUiState(key, next)
        .catch((error: unknown) => console.error('[useUiState] failed to persist key', key, loggableError(error)));
    },
    [key],
  );
  return { value: data?.[key] === true, loading: isPending, setValue };
}
