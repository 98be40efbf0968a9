// Reading something anew that the page has an answer to.
import { useQueryClient, type QueryKey } from '@tanstack/react-query';
import { useCallback } from 'react';

/** The function stays the same for as long as the keys say the same. */
export function useReload(...keys: QueryKey[]): () => void {
  const client = useQueryClient();
  const named = JSON.stringify(keys);
  return useCallback(() => {
    for (const queryKey of JSON.parse(named) as QueryKey[]) void client.invalidateQueries({ queryKey });
  }, [client, named]);
}
