// The cache for data that components read through the bridge.
import { QueryClient } from '@tanstack/react-query';

/** The page's only query cache. The data comes from this machine and changes only when an event reports it. */
export const queryClient = new QueryClient({
  defaultOptions: {
    queries: { networkMode: 'always', retry: false, refetchOnWindowFocus: false, refetchOnReconnect: false },
  },
});
