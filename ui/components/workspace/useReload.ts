// Refreshes cached query results.
import { useQueryClient, type QueryKey } from '@tanstack/react-query';
import { useCallback } from 'react';

/** Returns the same function as long as the keys are equal. */
export function useReload(...keys: QueryKey[]): () => void {
  const client = useQueryClient();
  const named = JSON.stringify(keys);
  return useCallback(() => {
    for (const queryKey of JSON.parse(named) as QueryKey[]) void client.invalidateQueries({ queryKey });
  }, [client, named]);
}
