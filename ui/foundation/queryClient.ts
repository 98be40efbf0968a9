// The cache for data that components read through the bridge.
import { QueryClient } from '@tanstack/react-query';

/**
 * The page's only query cache. The data comes from this machine, and events report its changes, so nothing is read
 * again when the window gains focus or the network returns.
 */
export const queryClient = new QueryClient({
  defaultOptions: {
    queries: { networkMode: 'always', retry: false, refetchOnWindowFocus: false, refetchOnReconnect: false },
  },
});
