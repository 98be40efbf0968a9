// The cache of what components read through the bridge.
import { QueryClient } from '@tanstack/react-query';

/** The page's one query cache. Answers come from this machine and change only when an event says so. */
export const queryClient = new QueryClient({
  defaultOptions: {
    queries: { networkMode: 'always', retry: false, refetchOnWindowFocus: false, refetchOnReconnect: false },
  },
});
